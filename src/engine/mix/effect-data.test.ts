import { expect, it } from 'vitest';
import { GraphPacker, GraphUnpacker } from './effect-data';
import type { MixGraph } from './graph';

it('sends the data of effects once, and again when it has changed or was gone', () => {
  const graph = (id: string): MixGraph => {
    const data = [{ slot: 0, id, values: Float32Array.of(1, 2, 3) }];
    const fx = [{ key: 'reverb', kind: 1, params: [], enabled: true, data }];
    const clip = {
      id: 'a',
      source: 'a',
      channels: 1,
      start: 0,
      offset: 0,
      length: 9,
      gain: 1,
      fadeIn: 0,
      fadeOut: 0,
    };
    return { tracks: [{ id: 'a', gain: 1, pan: 0, clips: [{ ...clip, fx }] }], master: { fx } };
  };
  const packer = new GraphPacker();
  const unpacker = new GraphUnpacker();
  const crossed = [graph('one'), graph('one'), graph('two'), { tracks: [] }, graph('two')].map((next) => {
    const packed = structuredClone(packer.pack(next));
    const count = packed.master?.fx?.[0].data?.[0].values.length;
    unpacker.unpack(packed);
    expect(packed).toEqual(next);
    return count;
  });
  expect(crossed).toEqual([3, 0, 3, undefined, 3]);
});
