/*
 * Round-trips archives through writeZip and readZip, then tests them with altered bytes, a
 * simulated size above 4 GB and the unzip program. Two helpers turn a record of names and texts
 * into archive bytes and back, so results compare as plain objects. The byte offsets in the tests
 * rely on the layout of writeZip: a 30-byte header, name, optional ZIP64 field and data for each
 * entry, then the directory and a 22-byte end record.
 */
import { expect, test, vi } from 'vitest';
import { joinBytes, viewOf } from './bytes';
import { hasTools, runTool } from './test-tools';
import { utf8Text } from './text';
import { listZip, readZip, writeZip } from './zip';

async function archive(files: Record<string, string>): Promise<Uint8Array<ArrayBuffer>> {
  const entries = Object.entries(files).map(([name, text]) => ({ name, data: new Blob([text]) }));
  return new Uint8Array(await (await writeZip(entries)).arrayBuffer());
}

async function unpack(bytes: Uint8Array<ArrayBuffer>): Promise<Record<string, string>> {
  const files = await readZip(new Blob([bytes]));
  const texts = Array.from(files, async ([name, data]) => [name, await data.text()] as const);
  return Object.fromEntries(await Promise.all(texts));
}

test('extracts the files of an archive, also with a comment', async () => {
  const files = { 'Mädchen/1.wav': 'one', 'list.txt': '' };
  const bytes = await archive(files);
  expect(await unpack(bytes)).toEqual(files);
  // The zeros take the place of a comment: findEndRecord has to step back over 1,000 bytes to
  // reach the signature.
  expect(await unpack(joinBytes([bytes, new Uint8Array(1000)]))).toEqual(files);
  expect((await archive({})).length).toBe(22);
  expect(await unpack(await archive({}))).toEqual({});
  await expect(readZip(new Blob(['no archive']))).rejects.toThrow('Not a ZIP file');
});

test('skips compressed files, and accepts local headers that differ from the directory', async () => {
  const first = await archive({ 'a.wav': 'AAAA' });
  // The directory offset is 16 bytes into the 22-byte end record, so 6 before the end. It is 30 +
  // 5 + 4 = 39 here, and must become 44 once 5 extra bytes precede the data.
  const directoryAt = viewOf(first).getUint32(first.length - 6, true);
  const extra = new Uint8Array(5);
  const local = joinBytes([first.subarray(0, 35), extra, first.subarray(35, directoryAt)]);
  viewOf(local).setUint16(28, extra.length, true);
  const shifted = joinBytes([local, first.subarray(directoryAt)]);
  viewOf(shifted).setUint32(shifted.length - 6, directoryAt + extra.length, true);
  expect(await unpack(shifted)).toEqual({ 'a.wav': 'AAAA' });
  // Byte 10 of a directory entry holds the method, and listZip takes any value but 0 as
  // compressed.
  shifted[directoryAt + extra.length + 10] = 8;
  expect(await unpack(shifted)).toEqual({});
});

test('lists an archive by reading only its directory', async () => {
  const names = Array.from({ length: 500 }, (_, i) => [`${i}.txt`, 'x']);
  const file = new Blob([await archive(Object.fromEntries(names))]);
  const read = vi.spyOn(file, 'slice');
  expect((await listZip(file)).length).toBe(500);
  expect(read.mock.calls.length).toBeLessThan(5);
});

test('supports archives above 4 GB', async () => {
  const size = 2 ** 32 + 5;
  // These 80,000 bytes exceed the 65,557 that findDirectory reads from the end, so that read stays
  // clear of the hole.
  const next = 'next'.repeat(20_000);
  // Blobs convert unknown objects to text.
  const large = { size, slice: () => new Blob(), toString: () => '' } as unknown as Blob;
  const entries = [
    { name: 'large', data: large },
    { name: 'next', data: new Blob([next]) },
  ];
  // The hole begins where the data of `large` belongs: after the header, the 5-byte name, and a
  // ZIP64 field of 4 bytes plus two 8-byte sizes.
  const files = await readZip(withHole(await writeZip(entries), 30 + 5 + 20, size));
  expect(files.get('large')!.size).toBe(size);
  expect(await files.get('next')!.text()).toBe(next);
});

/** Simulates an archive with that many additional bytes at an offset. */
function withHole(archive: Blob, at: number, length: number): Blob {
  const place = (byte: number) => (byte <= at ? byte : Math.max(at, byte - length));
  // A slice across the hole has fewer real bytes than requested, so its size is overridden to
  // match the range.
  const slice = (start: number, end: number) =>
    Object.defineProperty(archive.slice(place(start), place(end)), 'size', { value: end - start });
  return { size: archive.size + length, slice } as unknown as Blob;
}

test.runIf(hasTools('unzip'))('other programs read the archive and its file names', async () => {
  const command = ['LC_ALL=C.UTF-8', 'unzip', '-t', 'IN'];
  const report = utf8Text(runTool('env', command, await archive({ 'ä/1': 'x', b: 'yy' })));
  expect(report).toContain('No errors detected');
  expect(report).toContain('ä/1');
});
