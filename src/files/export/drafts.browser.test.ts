import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SampleChannel } from '../../audio/samples';
import { installLocalSdk } from '../../host/local-sdk';
import { writeCloudFile } from '../sdk';
import { openDrafts } from './draft-file';
import { noteDownload, removeOldDrafts } from './drafts';
import { encodeAudio } from './encode-audio';
import { defaultExportOptions } from './export-options';

// Tests run in a private window, where no storage copies.
vi.mock('./storage-copies', () => ({ storageCopies: async () => true }));

beforeEach(() => {
  document.documentElement.dataset.fabrinApp = crypto.randomUUID();
  installLocalSdk();
});
afterEach(() => vi.restoreAllMocks());

const samples = Float32Array.from({ length: 2_000_000 }, (_, i) => Math.sin(i * 0.01));
const source = { sampleRate: 48000, channels: [SampleChannel.fromSamples(samples)] };
const options = defaultExportOptions({ sampleRate: 48000, channels: 1, bitDepth: 32 });

async function draftNames(): Promise<string[]> {
  const names: string[] = [];
  for await (const name of (await openDrafts()).keys()) names.push(name);
  return names;
}

test('a long file lies on the disk, with every sample, and is gone from there once it is stored', async () => {
  const file = await encodeAudio(source, options);
  expect(await draftNames()).toHaveLength(1);
  const encoded = new Float32Array(await file.slice(44).arrayBuffer());
  expect(encoded.findIndex((sample, i) => sample !== samples[i])).toBe(-1);
  expect(encoded.length).toBe(samples.length);
  await writeCloudFile('/long.wav', file);
  await vi.waitFor(async () => expect(await draftNames()).toEqual([]));
});

test('a cancelled file leaves nothing on the disk', async () => {
  const cancelling = new AbortController();
  const controls = { onProgress: () => cancelling.abort(), signal: cancelling.signal };
  await expect(encodeAudio(source, options, controls)).rejects.toThrow('Cancelled');
  await vi.waitFor(async () => expect(await draftNames()).toEqual([]), 10_000);
});

test('a storage that is nearly full is not filled by what is on its way to it', async () => {
  vi.spyOn(navigator.storage, 'estimate').mockResolvedValue({ quota: 10_000_000, usage: 0 });
  const file = await encodeAudio(source, options);
  expect(file.size).toBe(44 + 4 * samples.length);
  expect(await draftNames()).toEqual([]);
});

test('what a page that is gone has left behind is removed, unless a download may still be copied from it', async () => {
  await (await openDrafts()).getFileHandle('gone-1', { create: true });
  noteDownload();
  await removeOldDrafts();
  expect(await draftNames()).toEqual(['gone-1']);
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 700_000);
  await removeOldDrafts();
  expect(await draftNames()).toEqual([]);
});
