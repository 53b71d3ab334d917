import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SampleChannel } from '../../audio/samples';
import { installLocalSdk } from '../../host/local-sdk';
import { writeCloudFile } from '../sdk';
import { encodeAudio } from './encode-audio';
import { defaultExportOptions } from './export-options';
import { openTempFolder } from './temp-file-writer';
import { deleteOldTempFiles, rememberDownload } from './temp-files';

// Tests run in a private window, where the storage doesn't copy files.
vi.mock('./storage-copies', () => ({ storageCopiesFiles: async () => true }));

beforeEach(() => {
  document.documentElement.dataset.fabrinApp = crypto.randomUUID();
  installLocalSdk();
});
afterEach(() => vi.restoreAllMocks());

const samples = Float32Array.from({ length: 2_000_000 }, (_, i) => Math.sin(i * 0.01));
const source = { sampleRate: 48000, channels: [SampleChannel.fromSamples(samples)] };
const options = defaultExportOptions({ sampleRate: 48000, channels: 1, bitDepth: 32 });

async function tempFileNames(): Promise<string[]> {
  const names: string[] = [];
  for await (const name of (await openTempFolder()).keys()) names.push(name);
  return names;
}

test('encodes a long file exactly in a temporary file, and deletes that once it is stored', async () => {
  const file = await encodeAudio(source, options);
  expect(await tempFileNames()).toHaveLength(1);
  const encoded = new Float32Array(await file.slice(44).arrayBuffer());
  expect(encoded.findIndex((sample, i) => sample !== samples[i])).toBe(-1);
  expect(encoded.length).toBe(samples.length);
  await writeCloudFile('/long.wav', file);
  await vi.waitFor(async () => expect(await tempFileNames()).toEqual([]));
});

test('a cancelled export leaves no temporary file', async () => {
  const cancelling = new AbortController();
  const controls = { onProgress: () => cancelling.abort(), signal: cancelling.signal };
  await expect(encodeAudio(source, options, controls)).rejects.toThrow('Cancelled');
  await vi.waitFor(async () => expect(await tempFileNames()).toEqual([]), 10_000);
});

test('uses no temporary file if the storage is nearly full', async () => {
  vi.spyOn(navigator.storage, 'estimate').mockResolvedValue({ quota: 10_000_000, usage: 0 });
  const file = await encodeAudio(source, options);
  expect(file.size).toBe(44 + 4 * samples.length);
  expect(await tempFileNames()).toEqual([]);
});

test('deletes temporary files of closed pages, except during a download', async () => {
  await (await openTempFolder()).getFileHandle('gone-1', { create: true });
  rememberDownload();
  await deleteOldTempFiles();
  expect(await tempFileNames()).toEqual(['gone-1']);
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 700_000);
  await deleteOldTempFiles();
  expect(await tempFileNames()).toEqual([]);
});
