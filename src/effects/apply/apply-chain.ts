import { SampleChannel } from '../../audio/samples';
import type { ChainHost } from '../../engine/mix/graph';
import { type RangeOptions, runOnRange } from './run-on-range';

export interface ChainOptions extends RangeOptions {
  start?: number;
  end?: number;
  /** Frames that the chain rings on after the range. The result is longer by them. */
  tail?: number;
  /**
   * Frames behind the range that the chain still hears, fading out. Where the sound broke off, a delay would repeat the
   * break.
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
  const fade = Math.max(0, Math.min(smooth, tail, (channels[0]?.length ?? 0) - end));
  const range = channels.map((channel) => {
    const fading = channel.toArray(end, end + fade).map((sample, i) => sample * (1 - (i + 0.5) / fade));
    return channel.slice(start, end).concat(SampleChannel.fromSamples(fading));
  });
  const work = { type: 'chain', chain, tail: tail - fade } as const;
  return (await runOnRange(work, range, rate, options)).channels;
}
