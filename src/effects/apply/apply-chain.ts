import { SampleChannel } from '../../audio/samples';
import type { ChainHost } from '../../engine/mix/graph';
import { type RangeOptions, runOnRange } from './run-on-range';

export interface ChainOptions extends RangeOptions {
  start?: number;
  end?: number;
  /** Frames that the chain rings on after the range. The result is longer by them. */
  tail?: number;
  /**
   * Frames on both sides of the range that a chain which rings hears too, fading in and out. Where the sound began and
   * broke off at once, a delay would repeat the break.
   */
  smooth?: number;
}

/**
 * Runs audio through a chain of effects, as they are heard live, and gives as many channels, in time with those that
 * came in. Fails where an effect cannot run.
 */
export async function applyChain(
  channels: readonly SampleChannel[],
  rate: number,
  chain: ChainHost,
  { start = 0, end = channels[0]?.length ?? 0, tail = 0, smooth = 0, ...options }: ChainOptions = {},
): Promise<SampleChannel[]> {
  const before = Math.min(smooth, tail, start);
  const behind = Math.min(smooth, tail, (channels[0]?.length ?? 0) - end);
  // What has to know a sound for longer than others hears its beginning ahead, backwards.
  const longest = Math.max(0, ...(chain.fx ?? []).map(({ preRoll = 0 }) => preRoll));
  const preRoll = Math.min(longest, end - start);
  const heard = channels.map((channel) =>
    SampleChannel.fromSamples(channel.toArray(start, start + preRoll).reverse()).concat(
      faded(channel, start - before, start, (share) => share),
      channel.slice(start, end),
      faded(channel, end, end + behind, (share) => 1 - share),
    ),
  );
  const work = { type: 'chain', chain, preRoll, tail: tail - behind } as const;
  const rendered = await runOnRange(work, heard, rate, options);
  return rendered.channels.map((channel) => channel.slice(preRoll + before));
}

/** The frames from `from` to `to`, with a gain for each share of the way. */
function faded(
  channel: SampleChannel,
  from: number,
  to: number,
  gain: (share: number) => number,
): SampleChannel {
  const samples = channel.toArray(from, to);
  return SampleChannel.fromSamples(samples.map((sample, i) => sample * gain((i + 0.5) / samples.length)));
}
