import type { SampleChannel } from '../../audio/samples';
import type { ChainEntry } from '../../engine/mix/chain';
import { type RangeOptions, runOnRange } from './run-on-range';

export interface ChainOptions extends RangeOptions {
  start?: number;
  end?: number;
  /** Frames that the chain rings on after the range. The result is longer by them. */
  tail?: number;
  /** Frames by which the chain delays its output. The result is in time with the input again. */
  latency?: number;
}

/**
 * Runs audio through a chain of effects, as they are heard live, and gives as many channels. Fails where an effect
 * cannot run.
 */
export async function applyChain(
  channels: readonly SampleChannel[],
  rate: number,
  entries: readonly ChainEntry[],
  { start = 0, end = channels[0]?.length ?? 0, tail = 0, latency = 0, ...options }: ChainOptions = {},
): Promise<SampleChannel[]> {
  const range = channels.map((channel) => channel.slice(start, end));
  const work = { type: 'chain', entries, tail, latency } as const;
  return (await runOnRange(work, range, rate, options)).channels;
}
