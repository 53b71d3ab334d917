import { expect, it } from 'vitest';
import { makeDsp } from '../../tests/built-dsp';

it('never overlaps blocks, and merges free ones', () => {
  const dsp = makeDsp();
  let state = 1;
  const random = () => (state = (state * 48271) % 0x7fffffff) / 0x7fffffff;
  const blocks: { buffer: ReturnType<typeof dsp.bytes>; mark: number }[] = [];
  const freeOne = () => {
    const [{ buffer, mark }] = blocks.splice(Math.floor(random() * blocks.length), 1);
    expect(buffer.ptr % 16).toBe(0);
    expect(buffer.view().every((byte) => byte === mark)).toBe(true);
    buffer.free();
  };
  for (let i = 0; i < 5000; i++) {
    if (blocks.length < 100 && random() < 0.6) {
      const buffer = dsp.bytes(Math.floor(Math.exp(random() * 11)));
      buffer.view().fill(i);
      blocks.push({ buffer, mark: i & 255 });
    } else if (blocks.length > 0) {
      freeOne();
    }
  }
  while (blocks.length > 0) freeOne();

  const size = dsp.memory.byteLength;
  dsp.bytes(size - 65536);
  expect(dsp.memory.byteLength).toBe(size);
});
