import { SampleChannel } from '../../audio/samples';
import type { ChainHost } from '../../engine/mix/graph';
import { type RangeOptions, runOnRange } from './run-on-range';

export interface ChainOptions extends RangeOptions {
  start?: number;
  end?: number;
  /** The tail of the chain in frames. The result is longer by it. */
  tail?: number;
  /**
   * Frames on both sides of the range that fade in and out, for chains with a tail. Otherwise a delay would repeat the
   * abrupt edges of the range.
   */
  smooth?: number;
}

/**
 * Renders a range through a chain of effects, as in live playback, with latency compensation. Returns as many channels
 * as it was given. Throws if an effect can't run.
 */
export async function applyChain(
  channels: readonly SampleChannel[],
  rate: number,
  chain: ChainHost,
  { start = 0, end = channels[0]?.length ?? 0, tail = 0, smooth = 0, ...options }: ChainOptions = {},
): Promise<SampleChannel[]> {
  const before = Math.min(smooth, tail, start);
  const after = Math.min(smooth, tail, (channels[0]?.length ?? 0) - end);
  const longest = (key: 'preRoll' | 'contextFrames') =>
    Math.max(0, ...(chain.fx ?? []).map((entry) => entry[key] ?? 0));
  const mirrored = longest('preRoll');
  const context = longest('contextFrames');
  const contextStart = Math.max(0, start - before - context);
  const input = channels.map((channel) =>
    mirroredPreRoll(channel, start, end, mirrored).concat(
      channel.slice(contextStart, start - before),
      faded(channel, start - before, start, (share) => share),
      channel.slice(start, end),
      faded(channel, end, end + after, (share) => 1 - share),
      // Audio after the range would sound in its tail.
      channel.slice(end, tail > 0 ? end : end + context),
    ),
  );
  const preRoll = mirrored + start - before - contextStart;
  const work = { type: 'chain', chain, preRoll, tail: tail - after } as const;
  const rendered = await runOnRange(work, input, rate, options);
  const first = preRoll + before;
  return rendered.channels.map((channel) => channel.slice(first, first + end - start + tail));
}

/**
 * Creates a pre-roll from the beginning of the range in reverse, which continues into the range without a step. Short
 * ranges are mirrored repeatedly, since half a second of noise is too little to estimate its floor.
 */
function mirroredPreRoll(channel: SampleChannel, start: number, end: number, preRoll: number): SampleChannel {
  const range = channel.toArray(start, Math.min(end, start + preRoll));
  const samples = new Float32Array(preRoll);
  for (let distance = 0; distance < preRoll; distance++) {
    const position = distance % (2 * range.length);
    samples[preRoll - 1 - distance] = range[Math.min(position, 2 * range.length - 1 - position)];
  }
  return SampleChannel.fromSamples(samples);
}

/** Applies a gain to the frames from `from` to `to`, as a function of the relative position. */
function faded(
  channel: SampleChannel,
  from: number,
  to: number,
  gain: (share: number) => number,
): SampleChannel {
  const samples = channel.toArray(from, to);
  return SampleChannel.fromSamples(samples.map((sample, i) => sample * gain((i + 0.5) / samples.length)));
}
