import { beforeEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { AudioDocument } from '../audio/audio-document';
import { SampleChannel } from '../audio/samples';
import { App } from '../core/app';
import { cancellation } from '../core/command';
import { createMarker } from '../core/documents/markers';
import { Prefs } from '../core/prefs';
import { AudioEngine } from '../engine/engine';
import { installLocalSdk } from '../host/local-sdk';
import * as download from './download';
import { exportRangeMarkers } from './export-ranges';
import { readWav } from './formats/wav-reader';
import { readZip } from './formats/zip';

vi.mock('./download', () => ({ downloadBlob: vi.fn() }));

let app: App;
let document: AudioDocument;

beforeEach(() => {
  installLocalSdk();
  app = new App(new AudioEngine(), new Prefs(null));
  const ramp = SampleChannel.fromSamples(Float32Array.from({ length: 1000 }, (_, i) => i / 1024));
  const markers = [
    createMarker({ start: 100, duration: 50, name: 'Song' }),
    createMarker({ start: 200, name: 'A point' }),
    createMarker({ start: 300, duration: 200, name: 'Verse' }),
  ];
  const meta = { title: 'T', track: '3/12', artist: 'A' };
  document = app.addDocument(
    new AudioDocument({ name: 'Song.wav', sampleRate: 48000, channels: [ramp], markers, meta }),
  );
});

const dialog = page.getByRole('dialog');
const readFile = async (file: Blob) => readWav(new Uint8Array(await file.arrayBuffer()));

test('stores ranges without replacing existing files', async () => {
  const folder = '/local-device/Quavelle';
  await globalThis.ombrix!.fs.write(`${folder}/Song.wav`, 'the open file itself');
  const stored: string[] = [];
  app.on('stored-file-change', (path) => stored.push(path));
  const exporting = exportRangeMarkers(app, document, [document.state.markers[0].id]);
  await expect.element(dialog.getByLabelText(/^Verse/)).not.toBeChecked();
  await dialog.getByLabelText('Location:').selectOptions('This browser (~/Quavelle)');
  await dialog.getByRole('button', { name: 'Export' }).click();
  await exporting;
  expect(app.statusMessage).toBe('Exported 1 file to ~/Quavelle in this browser');
  expect(stored).toEqual([`${folder}/Song 2.wav`]);
  const { channels, markers, meta } = await readFile(
    await globalThis.ombrix!.fs.read(`${folder}/Song 2.wav`),
  );
  expect([channels[0].length, channels[0][0], markers]).toEqual([50, 100 / 1024, []]);
  expect(meta).toEqual({ title: 'Song', track: '1', artist: 'A' });
});

test('downloads several ranges as one archive, and requires at least one', async () => {
  const exporting = exportRangeMarkers(app, document);
  for (const name of [/^Song/, /^Verse/]) await dialog.getByLabelText(name).click();
  await dialog.getByRole('button', { name: 'Export' }).click();
  await expect.element(page.getByText('Check at least one range.')).toBeVisible();
  for (const name of [/^Song/, /^Verse/]) await dialog.getByLabelText(name).click();
  await dialog.getByLabelText('File Names:').selectOptions('Prefix and number');
  await dialog.getByRole('button', { name: 'Export' }).click();
  await exporting;
  const [archive, name] = vi.mocked(download.downloadBlob).mock.lastCall!;
  const files = await readZip(archive);
  expect([name, ...files.keys()]).toEqual(['Song Ranges.zip', 'Song 01.wav', 'Song 02.wav']);
  const { channels, meta } = await readFile(files.get('Song 02.wav')!);
  expect([channels[0].length, meta]).toEqual([200, { title: 'Verse', track: '2', artist: 'A' }]);
});

test('waits for edits under way before exporting ranges', async () => {
  const exporting = exportRangeMarkers(app, document, [document.state.markers[0].id]);
  const silent = { ...document.state, channels: [SampleChannel.silence(document.length)] };
  document.addPendingWork(Promise.resolve().then(() => document.record('Silence', silent)));
  await dialog.getByRole('button', { name: 'Export' }).click();
  await exporting;
  const { channels } = await readFile(vi.mocked(download.downloadBlob).mock.lastCall![0]);
  expect(channels[0]).toEqual(new Float32Array(50));
});

test('a download cancelled in the Android app is neither an error nor reported as exported', async () => {
  vi.mocked(download.downloadBlob).mockRejectedValueOnce(cancellation());
  const exporting = exportRangeMarkers(app, document);
  await dialog.getByRole('button', { name: 'Export' }).click();
  await exporting;
  expect(app.statusMessage).toBe('Cancelled');
});
