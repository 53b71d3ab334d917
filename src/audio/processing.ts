import type { Checkpoint } from '../core/yielder';
import { fadeCurve } from '../engine/mix/fade';
import { type ChannelMask, clampRange, crossfade, editChannels } from './edits';
import { makeChannels } from './make-channels';
import type { SampleChannel } from './samples';
import { type AudioState, stateLength } from './state';

/**
 * Returns the processed samples of a range, from one frame of it up to another. `range` is the original audio of
 * channel number `channel`.
 */
export type Process = (range: SampleChannel, from: number, to: number, channel: number) => Float32Array;

export function amplify(gain: number): Process {
  return (range, from, to) => {
    const samples = range.toArray(from, to);
    for (let i = 0; i < samples.length; i++) samples[i] *= gain;
    return samples;
  };
}

export const invert = amplify(-1);

export function reverse(range: SampleChannel, from: number, to: number): Float32Array {
  return range.toArray(range.length - to, range.length - from).reverse();
}

/** The last frame of a fade in and the first one of a fade out have the full level. */
export function fade(direction: 'in' | 'out', curve = 0): Process {
  return (range, from, to) => {
    const samples = range.toArray(from, to);
    const last = range.length - 1;
    for (let i = 0; i < samples.length; i++) {
      const x = last === 0 ? 1 : (from + i) / last;
      samples[i] *= fadeCurve(direction === 'in' ? x : 1 - x, curve);
    }
    return samples;
  };
}

/** Processes a range of the enabled channels. An empty range returns the state unchanged. */
export async function processRange(
  state: AudioState,
  a: number,
  b: number,
  process: Process,
  mask: ChannelMask = null,
  checkpoint?: Checkpoint,
): Promise<AudioState> {
  const [start, end] = clampRange(state, a, b);
  if (start === end) return state;
  const enabled = [...state.channels.keys()].filter((channel) => mask?.[channel] ?? true);
  const ranges = enabled.map((channel) => state.channels[channel].slice(start, end));
  const processAll = (from: number, to: number) =>
    ranges.map((range, i) => process(range, from, to, enabled[i]));
  const processed = await makeChannels(ranges.length, end - start, processAll, checkpoint);
  return editChannels(state, mask, (old, channel) =>
    old.splice(start, end, processed[enabled.indexOf(channel)]),
  );
}

/**
 * Crossfades between the original and the processed audio at both edges of a range, against clicks. A tail that an
 * effect adds after the range fades in there, since it begins at full level. Unchanged channels are skipped.
 */
export function crossfadeEditBoundaries(
  before: AudioState,
  after: AudioState,
  a: number,
  b: number,
  frames: number,
  mask: ChannelMask = null,
): AudioState {
  const length = stateLength(after);
  const [start, end] = clampRange(after, a, b);
  const fade = Math.min(Math.round(frames), Math.floor((end - start) / 2));
  const comparable = length === stateLength(before) && before.channels.length === after.channels.length;
  if (!(fade >= 1) || !comparable) return after;
  return editChannels(after, mask, (processed, i) => {
    const old = before.channels[i];
    if (processed === old) return processed;
    const edge = (from: SampleChannel, to: SampleChannel, at: number, until = at + fade) =>
      crossfade(from.toArray(at, until), to.toArray(at, until));
    let faded = processed;
    if (start > 0) faded = faded.write(start, edge(old, processed, start));
    if (end === length) return faded;
    return faded
      .write(end - fade, edge(processed, old, end - fade))
      .write(end, edge(old, processed, end, Math.min(length, end + fade)));
  });
}
