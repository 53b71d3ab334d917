import { expect, it } from 'vitest';
import { GraphPacker, GraphUnpacker } from './effect-data';
import type { MixGraph } from './graph';
import { makeClip, makeTrack } from './test-graph';

it('sends the data of effects once, and again when it has changed or was gone', () => {
  const graph = (id: string): MixGraph => {
    const data = [{ slot: 0, id, values: Float32Array.of(1, 2, 3) }];
    const fx = [{ key: 'reverb', kind: 1, params: [], enabled: true, data }];
    return { tracks: [makeTrack({ clips: [makeClip({ fx })] })], master: { fx } };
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
