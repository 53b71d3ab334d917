import { beforeEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import type { AudioDocument } from '../audio/audio-document';
import { App } from '../core/app';
import { Prefs } from '../core/prefs';
import { AudioEngine } from '../engine/engine';
import { installLocalSdk } from '../host/local-sdk';
import { createChannel, openAudio } from '../waveform/commands/test-app';
import * as encoding from './export/encode-audio';
import { writeWav } from './formats/wav-file';
import { readWav } from './formats/wav-reader';
import { registerFiles } from './registration';
import { saveDocument } from './save';

vi.mock('./export/encode-audio', { spy: true });

const path = '/local-device/Quavelle/Voice.wav';
const item = { name: 'Voice.wav', path };
let app: App;

const store = (level: number, bitDepth: 16 | 32 = 32) =>
  globalThis.ombrix!.fs.write(
    path,
    writeWav({ channels: [new Float32Array(4800).fill(level)], sampleRate: 48_000, bitDepth }),
  );

/** Stores a file as another tab does, and waits until this page has handled that. */
async function storeInAnotherTab(...file: Parameters<typeof store>): Promise<void> {
  await store(...file);
  const arrived = new Promise((resolve) => {
    app.once('stored-file-change', (_, reloading) => resolve(reloading));
  });
  const otherTab = new BroadcastChannel('quavelle-stored-files');
  otherTab.postMessage(path);
  otherTab.close();
  await arrived;
}

beforeEach(() => {
  // Selects an empty storage for each test.
  document.documentElement.dataset.fabrinApp = crypto.randomUUID();
  installLocalSdk();
  app = new App(new AudioEngine(), new Prefs(null));
  registerFiles(app);
});

test('reloads a file that another tab has saved, with its bit depth', async () => {
  await store(0.25, 16);
  const [file] = (await app.files!.openItems([item])) as AudioDocument[];
  await storeInAnotherTab(0.123456789);
  file.apply('Trim', { ...file.state, channels: [file.state.channels[0].slice(0, 2400)] });
  await saveDocument(app, file);
  const stored = await globalThis.ombrix!.fs.read(path);
  const { bitDepth, channels } = readWav(new Uint8Array(await stored.arrayBuffer()));
  expect([bitDepth, channels[0][0]]).toEqual([32, Math.fround(0.123456789)]);
  file.history.goTo(0);
  expect(file.info.bitDepth).toBe(16);
});

test('asks before replacing what another tab has stored during a Save', async () => {
  await store(0.25);
  const [file] = (await app.files!.openItems([item])) as AudioDocument[];
  const { encodeAudio } = await vi.importActual<typeof encoding>('./export/encode-audio');
  vi.mocked(encoding.encodeAudio).mockImplementationOnce(async (...sound) => {
    await storeInAnotherTab(0.5);
    return encodeAudio(...sound);
  });
  const saving = saveDocument(app, file);
  await page.getByRole('dialog', { name: 'Replace Newer File?' }).getByText('Cancel').click();
  expect([await saving, file.dirty]).toEqual([false, true]);
});

test('asks before replacing what another tab stores at the same time', async () => {
  await store(0.25);
  const [file] = (await app.files!.openItems([item])) as AudioDocument[];
  const { fs } = globalThis.ombrix!;
  const { write } = fs;
  vi.spyOn(fs, 'write').mockImplementationOnce(async (...own) => {
    await store(0.5);
    return write(...own);
  });
  const saving = saveDocument(app, file);
  const question = page.getByRole('dialog', { name: 'Replace Newer File?' });
  await question.getByText('Replace', { exact: true }).click();
  expect(await saving).toBe(true);
  const stored = await fs.read(path);
  expect(readWav(new Uint8Array(await stored.arrayBuffer())).channels[0][0]).toBe(0.25);
});

test('detaches a document whose file was overwritten when that file is opened', async () => {
  await store(0.25);
  const [old] = (await app.files!.openItems([item])) as AudioDocument[];
  const take = openAudio(app, [createChannel(4800, () => 0.5)], { name: 'Voice.wav' });
  const saving = saveDocument(app, take);
  await page.getByRole('dialog', { name: 'Save As' }).getByText('Save', { exact: true }).click();
  await page.getByRole('dialog', { name: 'Replace File?' }).getByText('Replace', { exact: true }).click();
  await saving;
  expect(await app.files!.openItems([item])).toEqual([take]);
  expect([old.name, old.dirty, old.source.path]).toEqual(['Voice 2.wav', true, undefined]);
});

test('asks before replacing a newer version when a file is saved while it is reopened', async () => {
  await store(0.25);
  const [file] = (await app.files!.openItems([item])) as AudioDocument[];
  await store(0.5);
  const { fs } = globalThis.ombrix!;
  const { stat } = fs;
  let saving: Promise<boolean>;
  vi.spyOn(fs, 'stat').mockImplementationOnce((place) => {
    saving = saveDocument(app, file);
    return stat(place);
  });
  await app.files!.openItems([item]);
  await page.getByRole('dialog', { name: 'Replace Newer File?' }).getByText('Cancel').click();
  expect([await saving!, file.source.path]).toEqual([false, path]);
});
