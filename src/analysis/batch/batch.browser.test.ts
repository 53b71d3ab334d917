import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { SampleChannel } from '../../audio/samples';
import type { App } from '../../core/app';
import { cancellation } from '../../core/command';
import { createMarker } from '../../core/documents/markers';
import * as download from '../../files/download';
import { writeWav } from '../../files/formats/wav-file';
import { readWav } from '../../files/formats/wav-reader';
import { readZip } from '../../files/formats/zip';
import { installLocalSdk } from '../../host/local-sdk';
import { createAppWithPanels } from '../../panels/test-panels';
import { openAudio } from '../../waveform/commands/test-app';
import { openExportTarget } from './export-target';
import type { BatchPanel } from './panel';
import { registerBatch } from './registration';

vi.mock('../../files/download', () => ({ downloadBlob: vi.fn() }));

const folder = '/local-device/Quavelle';
const sent = vi.mocked(download.downloadBlob);
let app: App;
let batch: BatchPanel['api'];

const fileOf = (name: string, ...samples: number[]) =>
  new File([writeWav({ channels: [Float32Array.from(samples)], sampleRate: 48000, bitDepth: 32 })], name);
const storedText = async (name: string) => (await globalThis.ombrix!.fs.read(`${folder}/${name}`)).text();

beforeEach(async () => {
  installLocalSdk();
  for (const { path } of await globalThis.ombrix!.fs.readdir(folder).catch(() => [])) {
    await globalThis.ombrix!.fs.discard!(path);
  }
  sent.mockReset();
  app = await createAppWithPanels();
  registerBatch(app);
  app.dock!.openPanel('batch');
  batch = ((await app.dock!.whenReady('batch')) as BatchPanel).api;
});

test('exports each file, and repeats downloads that failed', async () => {
  const open = openAudio(app, [SampleChannel.fromSamples(Float32Array.of(0.5, 0.25))], { name: 'Mix.wav' });
  app.dock!.openPanel('batch');
  batch.add([
    { type: 'doc', doc: open },
    { type: 'local', file: fileOf('mix.WAV', 0.125) },
    { type: 'local', file: new File(['no sound'], 'broken.wav') },
  ]);
  sent.mockRejectedValueOnce(new Error('Disk full'));
  await batch.run();
  await expect.element(page.getByText('2 of 3 files processed, 1 failed.')).toBeVisible();
  await expect.element(page.getByText('The files could not be downloaded: Disk full.')).toBeVisible();
  const again = page.getByRole('button', { name: 'Download Again' });
  sent.mockRejectedValueOnce(cancellation());
  await userEvent.click(again);
  await expect.element(again).toBeVisible();
  expect(page.getByText('Cancelled').query()).toBeNull();
  await userEvent.click(again);
  await expect.element(again).not.toBeInTheDocument();
  const [archive, name] = sent.mock.lastCall!;
  const files = await readZip(archive);
  expect([name, ...files.keys()]).toEqual(['Batch Process.zip', 'Mix.wav', 'mix 2.wav']);
  const first = readWav(new Uint8Array(await new Response(files.get('Mix.wav')).arrayBuffer()));
  expect([...first.channels[0]]).toEqual([0.5, 0.25]);
});

test('an open file is processed after an edit that is still being computed, unless the run is cancelled', async () => {
  const open = openAudio(app, [SampleChannel.fromSamples(Float32Array.of(0.5))], { name: 'Mix.wav' });
  let finish = () => {};
  const computed = new Promise<void>((resolve) => {
    finish = resolve;
  });
  const edited = { ...open.state, channels: [SampleChannel.fromSamples(Float32Array.of(0.25))] };
  open.addPendingWork(computed.then(() => open.record('Quieter', edited)));
  batch.add([{ type: 'doc', doc: open }]);
  const cancelled = batch.run();
  await expect.poll(() => batch.items[0].status).toBe('running');
  batch.cancel();
  await cancelled;
  expect(batch.items.map(({ status }) => status)).toEqual(['cancelled']);
  const run = batch.run();
  finish();
  await run;
  const { channels } = readWav(new Uint8Array(await sent.mock.lastCall![0].arrayBuffer()));
  expect([...channels[0]]).toEqual([0.25]);
});

test('asks before the page is left during a run', async () => {
  const canLeave = () => dispatchEvent(new Event('beforeunload', { cancelable: true }));
  batch.add([{ type: 'local', file: new File([], 'empty.wav') }]);
  const run = batch.run();
  expect(canLeave()).toBe(false);
  await run;
  expect(canLeave()).toBe(true);
});

test('the status reports markers that the format does not store, and peaks that it clips', async () => {
  const samples = Float32Array.of(0.5, -2);
  const file = writeWav({
    channels: [samples],
    sampleRate: 48000,
    bitDepth: 32,
    markers: [createMarker({ start: 1 })],
  });
  batch.add([{ type: 'local', file: new File([file], 'loud.wav') }]);
  app.prefs.set('batchExport', { format: 'flac' });
  await batch.run();
  const lost =
    'FLAC does not store markers; choose Wave PCM or AIFF to keep them. Peaks reach +6.0 dB: what is above 0 dB is cut off.';
  await expect.element(page.getByText(`Done: loud.flac. ${lost}`)).toBeVisible();
});

test('pressing Run again during the sign-in starts no second run, and Cancel ends the run', async () => {
  const { auth } = globalThis.ombrix!;
  let signIn = () => {};
  let signedIn = false;
  auth.isSignedIn = () => signedIn;
  auth.signIn = vi.fn(
    () =>
      new Promise<void>((resolve) => {
        signIn = () => {
          signedIn = true;
          resolve();
        };
      }),
  );
  app.prefs.set('batchExport', { location: 'ombrix' });
  batch.add([{ type: 'local', file: fileOf('a.wav', 0.5) }]);
  const runs = [batch.run(), batch.run()];
  batch.add([{ type: 'local', file: fileOf('late.wav', 0.5) }]);
  await vi.waitFor(() => expect(auth.signIn).toHaveBeenCalled());
  signIn();
  await Promise.all(runs);
  expect(auth.signIn).toHaveBeenCalledOnce();
  const stored = await globalThis.ombrix!.fs.readdir(folder);
  expect(stored.map(({ name }) => name)).toEqual(['a.wav']);
  const cancelled = batch.run();
  batch.cancel();
  await cancelled;
  expect(batch.items.map(({ status }) => status)).toEqual(['cancelled']);
});

test('never overwrites the sources of the run, nor files that a lost connection hides', async () => {
  const { fs } = globalThis.ombrix!;
  for (const name of ['Take.wav', 'Take 2.wav', 'old.wav']) await fs.write(`${folder}/${name}`, name);
  const plan = { names: ['Take.wav', 'old.wav'], sources: [`${folder}/Take.wav`, undefined] };
  const place = { location: 'ombrix', dir: folder } as const;
  const replacing = (await openExportTarget(app, { ...place, collision: 'overwrite' }, plan))!;
  const made = new Blob(['new']);
  expect(await replacing.write('Take.wav', made)).toBe('Take 3.wav');
  expect(await replacing.write('old.wav', made)).toBe('old.wav');
  expect(await Promise.all(['Take.wav', 'Take 2.wav', 'old.wav'].map(storedText))).toEqual([
    ...['Take.wav', 'Take 2.wav', 'new'],
  ]);
  const numbering = (await openExportTarget(app, { ...place, collision: 'rename' }, plan))!;
  expect(await numbering.write('old.wav', made)).toBe('old 2.wav');
  const { stat } = fs;
  fs.stat = () => Promise.reject(new Error('Connection lost'));
  await expect(numbering.write('old.wav', made)).rejects.toThrow('Connection lost');
  fs.stat = stat;
});

test('rows are selected, extended and removed with the keyboard', async () => {
  batch.add(['a', 'b', 'c', 'd', 'e'].map((name) => ({ type: 'local', file: fileOf(`${name}.wav`, 0) })));
  const row = (name: string) => page.getByRole('row', { name });
  await userEvent.click(row('e.wav'));
  await userEvent.keyboard('{Shift>}{ArrowUp}{ArrowUp}{/Shift}');
  await expect.element(row('d.wav')).toHaveAttribute('aria-selected', 'true');
  await userEvent.keyboard('{Delete}');
  expect(batch.items.map(({ name }) => name)).toEqual(['a.wav', 'b.wav']);
  await expect.element(row('b.wav')).toHaveFocus();
  await userEvent.keyboard('{Control>}a{/Control}{Backspace}');
  await expect.element(page.getByText(/^Add open files/)).toBeVisible();
});

test('MP3 keeps the sample rate of the files, and trying a format changes no other settings', async () => {
  const file = fileOf('a.wav', 0);
  batch.add([{ type: 'local', file }]);
  const dialog = page.getByRole('dialog');
  await userEvent.click(page.getByRole('button', { name: 'Export Settings...' }));
  await dialog.getByLabelText('Format:', { exact: true }).selectOptions('MP3 Audio (*.mp3)');
  await expect.element(dialog.getByLabelText('Sample Rate:')).toHaveValue('48000');
  await expect.element(dialog.getByText('Bit Depth:')).not.toBeVisible();
  await dialog.getByLabelText('Format:', { exact: true }).selectOptions('FLAC (*.flac)');
  await dialog.getByLabelText('Name Suffix:').fill('_v1.2');
  await expect.element(dialog.getByText('Example: Interview_v1.2.flac')).toBeVisible();
  await dialog.getByRole('button', { name: 'OK' }).click();
  await vi.waitFor(() =>
    expect(app.prefs.get('batchExport')).toMatchObject({
      format: 'flac',
      sampleRate: 'source',
      bitDepth: 24,
    }),
  );
});

test('MP3 files at a low rate get the bitrate that is shown', async () => {
  const dialog = page.getByRole('dialog');
  await userEvent.click(page.getByRole('button', { name: 'Export Settings...' }));
  await dialog.getByLabelText('Format:', { exact: true }).selectOptions('MP3 Audio (*.mp3)');
  await dialog.getByLabelText('Sample Rate:').selectOptions('22050 Hz');
  await expect.element(dialog.getByLabelText('Bitrate (CBR):')).toHaveDisplayValue('160 kbps');
  await dialog.getByRole('button', { name: 'Cancel' }).click();
});
