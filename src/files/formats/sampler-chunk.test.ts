import { expect, test } from 'vitest';
import { ByteWriter, viewOf } from './bytes';
import { resampleLoops } from './sampler-chunk';

test('converts loops to another sample rate without a gap', () => {
  const writer = new ByteWriter('little-endian');
  const head = [0, 0, 22676, 60, 0, 0, 0, 2, 0];
  const loops = [1, 0, 0, 44099, 0, 0, 2, 0, 22050, 33074, 0, 0];
  for (const field of [...head, ...loops]) writer.u32(field);
  const body = writer.finish();
  const view = viewOf(resampleLoops(body, 44100, 48000));
  const fields = [8, 12, 44, 48, 68, 72].map((at) => view.getUint32(at, true));
  expect(fields).toEqual([20833, 60, 0, 47999, 24000, 35999]);
  expect(resampleLoops(body.slice(0, 60), 44100, 48000)).toHaveLength(60);
});
