import { beforeEach, expect, test, vi } from 'vitest';
import { AudioDocument } from '../audio/audio-document';
import { App } from '../core/app';
import { Prefs } from '../core/prefs';
import { AudioEngine } from '../engine/engine';
import { installLocalSdk } from '../host/local-sdk';
import { writeWav } from './formats/wav-file';
import { deleteStored } from './media/delete-stored';
import { fileOpeners, openAudioFile, openItems } from './open';
import { recentFiles } from './recent';
import { recentMenuItems } from './recent-menu';

let app: App;
let notices: string[];

beforeEach(() => {
  installLocalSdk();
  app = new App(new AudioEngine(), new Prefs(null));
  notices = [];
  app.on('notice', (message) => notices.push(message));
  vi.spyOn(console, 'error').mockReturnValue();
});

const wav = (markers = [{ start: 1, duration: 0, name: '', type: 'cue', description: '' } as const]) =>
  writeWav({ sampleRate: 96000, channels: [new Float32Array(100).fill(0.5)], bitDepth: 24, markers });
const wavFile = (name: string) => new File([wav()], name);
const names = () => app.documents.map(({ name }) => name);

/** Chooses an item of File > Open Recent. */
const chooseRecent = async (label: string) => {
  const row = recentMenuItems(app).find((item) => item.type === 'cmd' && item.label === label);
  await (row as { run(app: App): unknown }).run(app);
};

test('opens the other files when some fail, and activates the first one', async () => {
  const items = [
    new File(['no sound'], 'broken.mp3'),
    { name: 'Takes', path: '/Takes', is_dir: true },
    wavFile('a.wav'),
    { name: 'gone.wav', path: '/gone.wav' },
    wavFile('b.wav'),
  ];
  const opened = (await openItems(app, items)) as AudioDocument[];
  expect([names(), app.active?.name]).toEqual([['a.wav', 'b.wav'], 'a.wav']);
  expect(notices).toEqual([
    '"Takes" is a folder. Open audio files from it in the Media Browser.',
    '"broken.mp3" could not be decoded. It may be damaged or in a format this browser does not support.',
    '"gone.wav": File not found',
  ]);
  const { sampleRate, length, info, source, state, dirty } = opened[0];
  expect([sampleRate, length, info.bitDepth, info.size, dirty]).toEqual([96000, 100, 24, wav().size, false]);
  expect([source, state.markers[0].name]).toEqual([{ type: 'local' }, 'Marker 01']);
  await openItems(app, [wavFile('c.wav')], { activate: false });
  expect(app.active?.name).toBe('a.wav');
  notices = [];
  await openItems(
    app,
    Array.from({ length: 5 }, (_, i) => new File(['no sound'], `${i}.mp3`)),
  );
  expect(notices).toEqual(['5 files could not be opened: "0.mp3", "1.mp3", "2.mp3" and 2 more.']);
});

test('decodes a long file in a thread exactly, and reports its errors', async () => {
  const samples = Float32Array.from({ length: 2_200_000 }, (_, i) => Math.sin(i));
  const long = writeWav({ sampleRate: 44100, channels: [samples], bitDepth: 32 });
  const document = await openAudioFile(long, 'long.wav');
  expect([document.sampleRate, document.info.bitDepth]).toEqual([44100, 32]);
  const read = document.state.channels[0].toArray();
  expect([read.length, read.findIndex((sample, i) => sample !== samples[i])]).toEqual([samples.length, -1]);
  const damaged = new Blob([long.slice(0, 12), long.slice(44)]);
  await expect(openAudioFile(damaged, 'long.wav')).rejects.toThrow('The WAV file has no audio data.');
});

test('a registered opener runs first and can use the other dropped files', async () => {
  fileOpeners.set('test', async (_, data, name, source, { items, consumed }) => {
    consumed.add(items[0]);
    return new AudioDocument({
      name: `${name}: ${await data.text()}`,
      sampleRate: 48000,
      channels: [],
      source,
    });
  });
  await openItems(app, [wavFile('media.wav'), wavFile('other.wav'), new File(['tracks'], 'song.TEST')]);
  expect(names()).toEqual(['song.TEST: tracks', 'other.wav']);
  fileOpeners.delete('test');
});

test('activates a stored file that is already open', async () => {
  const stored = await globalThis.ombrix!.fs.write('/twice.wav', wav());
  await Promise.all([openItems(app, [stored]), openItems(app, [stored])]);
  expect(await openItems(app, [stored], { activate: false })).toEqual(app.documents);
  expect(names()).toEqual(['twice.wav']);
});

test('File > Open Recent lists the last twelve files, and drops missing ones', async () => {
  const paths = Array.from({ length: 13 }, (_, number) => `/recent/${number}.wav`);
  for (const path of paths) await globalThis.ombrix!.fs.write(path, wav());
  const items = paths.map((path) => ({ name: path.slice(8), path }));
  await openItems(app, [...items.slice(1), items[5]]);
  await openItems(app, items.slice(0, 1), { activate: false });
  expect(recentFiles(app).map(({ name }) => name.split('.')[0])).toEqual([
    '5',
    '12',
    '11',
    '10',
    '9',
    '8',
    '7',
    '6',
    '4',
    '3',
    '2',
    '1',
  ]);
  await chooseRecent('7.wav');
  expect([app.active?.name, app.documents.length]).toEqual(['7.wav', 13]);

  await app.closeDocument(app.active);
  vi.spyOn(window, 'confirm').mockReturnValue(true);
  await (globalThis.ombrix!.fs as unknown as { delete(path: string): Promise<boolean> }).delete(
    '/recent/7.wav',
  );
  await chooseRecent('7.wav');
  expect(recentFiles(app).some(({ name }) => name === '7.wav')).toBe(false);
  await chooseRecent('Clear Recent Files');
  expect(recentMenuItems(app)).toMatchObject([{ label: 'No Recent Files', enabled: false }]);
});

test('File > Open Recent drops files that were deleted in the Media Browser', async () => {
  const paths = ['/kept/a.wav', '/deleted/b.wav', '/deleted/inner/c.wav', '/kept/d.wav'];
  for (const path of paths) await globalThis.ombrix!.fs.write(path, wav(), { createMissingParents: true });
  await openItems(
    app,
    paths.map((path) => ({ name: path.slice(-5), path })),
  );
  vi.spyOn(window, 'confirm').mockReturnValue(true);
  for (const path of ['/deleted', '/kept/d.wav']) expect(await deleteStored(app, path)).toBe(true);
  await expect.poll(() => recentFiles(app).map(({ path }) => path)).toEqual(['/kept/a.wav']);
});

test('recent files with the same name show their folders or times', () => {
  const time = new Date(2026, 4, 3, 14, 5).getTime();
  const paths = ['/Imports/7c1d-4e/a.wav', '/Imports/9b20-11/a.wav', '/Takes/a.wav'];
  app.prefs.set(
    'recent',
    paths.map((path) => ({ name: 'a.wav', path, time })),
  );
  const opened = expect.stringMatching(/^a\.wav \(.*2026.*05.*\)$/);
  const labels = recentMenuItems(app).map((item) => item.type === 'cmd' && item.label);
  expect(labels.slice(0, 3)).toEqual([opened, opened, 'a.wav (/Takes)']);
});
