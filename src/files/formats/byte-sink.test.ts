import { expect, test } from 'vitest';
import { ByteSink } from './byte-sink';

test('returns pieces of any size in order', async () => {
  const sink = new ByteSink();
  const sizes = [3, 700_000, 500_000, 500_000, 200_000, 1, 9 * 2 ** 20, 5];
  const expected: Uint8Array[] = [];
  sizes.forEach((size, i) => {
    const piece = new Uint8Array(size).fill(i + 1);
    expected.push(piece.slice());
    sink.push(piece);
    piece.fill(0);
  });
  expect(sink.length).toBe(sizes.reduce((sum, size) => sum + size, 0));
  const written = Buffer.from(await new Blob(await sink.finish()).arrayBuffer());
  expect(written.equals(Buffer.concat(expected))).toBe(true);
});

test('continues in memory when the temporary file is full', async () => {
  const appended: Uint8Array[] = [];
  const capacity = 2;
  const sink = new ByteSink({
    append: (bytes) => appended.length < capacity && appended.push(bytes.slice()) > 0,
    finish: async () => new Blob(appended as BlobPart[]),
  });
  const piece = Uint8Array.from({ length: 3 * 2 ** 20 }, (_, i) => i % 251);
  for (let i = 0; i < 5; i++) sink.push(piece);
  const parts = await sink.finish();
  const written = Buffer.from(await new Blob(parts).arrayBuffer());
  expect(written.equals(Buffer.concat(Array(5).fill(piece)))).toBe(true);
  expect(parts[0].size).toBe(capacity * 2 ** 22);
});
