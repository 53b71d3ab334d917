import type { ChainEntry } from './chain';
import type { PackedGraph, PackedTrack } from './packed-graph';
import { routeTracks } from './routing';

/** The silence threshold: half a 16-bit step. */
export const silenceThreshold = 2 ** -16;

const maxSeconds = 60;

/** The longest tail of a graph's effects after its clips, in frames: tails add up along each path to the master. */
export function tailFrames({ tracks, master, rate = 48000 }: PackedGraph): number {
  const { order, outputs, audible } = routeTracks(tracks);
  const byId = new Map(tracks.map((track) => [track.id, track]));
  /** The longest tail that arrives at each bus. */
  const inputTails = new Map<string, number>();
  let longest = 0;
  for (const id of order) {
    const { clips, fx, sends = [] } = byId.get(id)!;
    const inputTail = inputTails.get(id);
    if (!audible.has(id) || (clips.length === 0 && inputTail === undefined)) continue;
    const frames = clips.reduce((max, { tail }) => Math.max(max, tail), inputTail ?? 0) + chainTail(fx);
    longest = Math.max(longest, frames);
    for (const bus of [outputs.get(id), ...sends.map(({ target }) => target)]) {
      if (bus !== undefined) inputTails.set(bus, Math.max(frames, inputTails.get(bus) ?? 0));
    }
  }
  return Math.min(maxSeconds * rate, longest + chainTail(master.fx));
}

/** The tail to play after an end frame. 0 if that cuts off clips. */
export function tailAfter(graph: PackedGraph, end: number): number {
  const isOver = ({ clips, soloSafe }: PackedTrack) => soloSafe || clips.every((group) => group.end <= end);
  return graph.playsTail && graph.tracks.every(isOver) ? tailFrames(graph) : 0;
}

function chainTail(chain: readonly ChainEntry[] = []): number {
  return chain.reduce((sum, { enabled, tail = 0 }) => sum + (enabled ? tail : 0), 0);
}
