import { expect, test } from 'vitest';
import type { MixGraph } from './graph';
import { GraphReceiver, GraphSender } from './graph-changes';
import { packGraph } from './packed-graph';
import { makeClip, makeTrack } from './test-graph';

/** Sends successive graphs. Returns their differences after the transfer. */
function send(graphs: readonly MixGraph[]) {
  const sender = new GraphSender();
  const receiver = new GraphReceiver();
  return graphs.map((graph) => {
    const { change, buffers } = sender.diff(graph);
    const transferred = structuredClone(change, { transfer: buffers });
    expect(receiver.apply(structuredClone(transferred))).toEqual(packGraph(graph));
    return transferred;
  });
}

test('sends changed tracks without unchanged clips, and only the ids of the others', () => {
  const clips = Array.from({ length: 1000 }, (_, i) => makeClip({ start: i * 100, length: 100 }));
  const first = { tracks: [makeTrack({ clips }), makeTrack({ id: 'b', clips })] };
  const [track, other] = first.tracks;
  const [, moved] = send([first, { tracks: [{ ...track, gain: 0.5 }, other] }]);
  expect(moved.tracks).toEqual([{ id: 'a', gain: 0.5, pan: 0 }, 'b']);
});

test('sends the tables of effects once, and again after they were changed or removed', () => {
  const graph = (id: string): MixGraph => {
    const data = [{ slot: 0, id, values: Float32Array.of(1, 2, 3) }];
    const fx = [{ key: 'reverb', kind: 1, params: [], enabled: true, data }];
    return { tracks: [makeTrack({ clips: [makeClip({ fx })] })], master: { fx } };
  };
  const changes = send([graph('one'), graph('one'), graph('two'), { tracks: [] }, graph('two')]);
  expect(changes.map(({ master }) => master.fx?.[0].data?.[0].values.length)).toEqual([
    3,
    0,
    3,
    undefined,
    3,
  ]);
});
