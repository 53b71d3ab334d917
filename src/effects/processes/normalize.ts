/*
 * Changes levels in two passes, since a gain or offset depends on the whole range. The first pass
 * measures the extremes and mean of each selected channel, and the second applies one gain and
 * offset per channel. Between them, the measurements become changes in the same channel order.
 * Each pass accounts for half of the progress.
 */
import { dbToGain } from '../../core/decibels';
import { readPieces } from '../pieces';
import type { EffectJob, RangeJob } from '../range-job';

export interface NormalizeValues {
  readonly normalizeTo: boolean;
  /** 0: dB. 1: percent. */
  readonly unit: number;
  readonly targetPercent: number;
  readonly targetDb: number;
  /** Whether all channels get the same gain. */
  readonly equal: boolean;
  readonly removeDc: boolean;
  /** The new DC offset, in percent of full scale. */
  readonly dcAmount: number;
}

/** Normalizes the peak level, and optionally sets the DC offset of each channel. */
export async function normalizeLevel(job: EffectJob<NormalizeValues>): Promise<void> {
  const { normalizeTo, unit, targetPercent, targetDb, equal, removeDc, dcAmount } = job.values;
  const target = unit === 0 ? dbToGain(targetDb) : targetPercent / 100;
  const offset = removeDc ? dcAmount / 100 : 0;
  const measured = (await measure(job)).map(({ lowest, highest, mean }) => {
    const bias = removeDc ? mean : 0;
    // The peak is measured as if the mean were already removed: samples from 0 to 0.25 with a mean
    // of 0.125 peak at 0.125.
    return { bias, peak: Math.max(highest - bias, bias - lowest) };
  });
  // The 0 covers a selection without channels, where the maximum would be -Infinity.
  const loudest = Math.max(0, ...measured.map(({ peak }) => peak));
  const changes = measured.map(({ bias, peak }) => {
    const reference = equal ? loudest : peak;
    // Silence keeps a gain of 1, as there is no peak to divide by.
    const gain = normalizeTo && reference > 0 ? target / reference : 1;
    // Folds (sample - bias) · gain + offset into one multiplication and one addition. With a bias
    // of 0.125, a gain of 8 and a new offset of 0.1, this is 0.1 - 1 = -0.9.
    return { gain, offset: offset - bias * gain };
  });
  await scale(job, changes);
}

/** Removes the DC offset of each channel. */
export async function removeOffset(job: RangeJob): Promise<void> {
  const extents = await measure(job);
  await scale(
    job,
    extents.map(({ mean }) => ({ gain: 1, offset: -mean })),
  );
}

interface Extent {
  readonly lowest: number;
  readonly highest: number;
  readonly mean: number;
}

/** Measures each selected channel. */
async function measure({ channels, length, dsp, onProgress }: RangeJob): Promise<Extent[]> {
  const selected = channels.filter((channel) => channel.selected);
  // The infinities give way to the extremes of the first piece.
  const totals = selected.map(() => ({ lowest: Infinity, highest: -Infinity, sum: 0 }));
  for await (const { to, samples } of readPieces(selected, length)) {
    for (const [c, piece] of samples.entries()) {
      const [lowest, highest, sum] = dsp.stats(piece);
      const total = totals[c];
      total.lowest = Math.min(total.lowest, lowest);
      total.highest = Math.max(total.highest, highest);
      total.sum += sum;
    }
    onProgress((0.5 * to) / length);
  }
  return totals.map(({ lowest, highest, sum }) => ({ lowest, highest, mean: sum / length }));
}

interface GainAndOffset {
  readonly gain: number;
  readonly offset: number;
}

/** Applies a gain and then an offset to each selected channel. Unchanged channels share the original samples. */
async function scale(
  { channels, length, onProgress }: RangeJob,
  changes: readonly GainAndOffset[],
): Promise<void> {
  // Must select the same channels in the same order as `measure`, because `changes` is matched by
  // index.
  const selected = channels.filter((channel) => channel.selected);
  const changing = selected.flatMap((channel, c) => {
    const { gain, offset } = changes[c];
    if (gain !== 1 || offset !== 0) return [{ channel, gain, offset }];
    channel.keep(0, length);
    return [];
  });
  const reading = changing.map(({ channel }) => channel);
  // Reads just the channels that change. Even if there are none, the loop runs on and brings the
  // progress to 1.
  for await (const { to, samples } of readPieces(reading, length)) {
    for (const [c, { channel, gain, offset }] of changing.entries()) {
      const piece = samples[c];
      for (let i = 0; i < piece.length; i++) piece[i] = piece[i] * gain + offset;
      // Comes last, since the piece's memory may be given away here.
      channel.transfer(piece);
    }
    onProgress(0.5 + (0.5 * to) / length);
  }
}
