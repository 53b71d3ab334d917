import type { SampleChannel } from '../../audio/samples';
import type { ChainHost } from '../../engine/mix/graph';
import { type RangeOptions, runOnRange } from './run-on-range';

export interface ChainOptions extends RangeOptions {
  start?: number;
  end?: number;
  /** Frames that the chain rings on after the range. The result is longer by them. */
  tail?: number;
}

/**
 * Runs audio through a chain of effects, as they are heard live, and gives as many channels, in time with those that
 * came in. Fails where an effect cannot run.
 */
export async function applyChain(
  channels: readonly SampleChannel[],
  rate: number,
  chain: ChainHost,
  { start = 0, end = channels[0]?.length ?? 0, tail = 0, ...options }: ChainOptions = {},
): Promise<SampleChannel[]> {
  const range = channels.map((channel) => channel.slice(start, end));
  const work = { type: 'chain', chain, tail } as const;
  return (await runOnRange(work, range, rate, options)).channels;
}
