import { expect, test } from 'vitest';
import { ByteSink } from './byte-sink';

test('pieces of every size come out in the order they went in', async () => {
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
  const written = Buffer.from(await new Blob(sink.take()).arrayBuffer());
  expect(written.equals(Buffer.concat(expected))).toBe(true);
  expect(sink.take()).toEqual([]);
});
