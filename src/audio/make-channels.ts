import type { Checkpoint } from '../core/yielder';
import { blockFrames, SampleChannel } from './samples';

/**
 * Creates channels block by block, to limit memory use and keep the page responsive. `make` returns the samples of each
 * channel from one frame up to another.
 */
export async function makeChannels(
  count: number,
  length: number,
  make: (from: number, to: number) => readonly Float32Array[],
  checkpoint: Checkpoint = () => {},
): Promise<SampleChannel[]> {
  const blocks = Array.from({ length: count }, (): SampleChannel[] => []);
  for (let from = 0; from < length; from += blockFrames) {
    const to = Math.min(length, from + blockFrames);
    for (const [i, samples] of make(from, to).entries()) blocks[i].push(SampleChannel.fromSamples(samples));
    await checkpoint(to / length);
  }
  return blocks.map((parts) => SampleChannel.empty().concat(...parts));
}
