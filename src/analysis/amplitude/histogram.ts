import type { AmplitudeStats } from './scan';

/** The distribution of RMS levels, in steps of 1 dB. Bin 0 stands for -120 dB. */
export interface RmsHistogram {
  /** The first and the last bin to show. */
  readonly lo: number;
  readonly hi: number;
  /** The share of each bin in percent, with an array for each channel. */
  readonly series: readonly (readonly number[])[];
}

export const minBinDb = -120;
const lastBin = 120;
/** Empty bins shown on each side. */
const marginBins = 3;

export function rmsHistogram({ channels }: AmplitudeStats): RmsHistogram {
  const used = channels.flatMap(({ hist }) => Array.from(hist.keys()).filter((bin) => hist[bin] > 0));
  const series = channels.map(({ hist }) => {
    const total = hist.reduce((sum, count) => sum + count, 0) || 1;
    return Array.from(hist, (count) => (100 * count) / total);
  });
  if (used.length === 0) return { lo: 0, hi: lastBin, series };
  return {
    lo: Math.max(0, Math.min(...used) - marginBins),
    hi: Math.min(lastBin, Math.max(...used) + marginBins),
    series,
  };
}
