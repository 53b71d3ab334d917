import type { AmplitudeStats } from './scan';

/** How often each RMS level occurs, in steps of 1 dB. Bin 0 stands for -120 dB. */
export interface RmsHistogram {
  /** The first and the last bin worth showing. */
  readonly lo: number;
  readonly hi: number;
  /** In percent, one list a channel over all bins. */
  readonly series: readonly (readonly number[])[];
}

export const lowestBinDb = -120;
const lastBin = 120;
/** Bins shown beside those that hold something. */
const margin = 3;

export function rmsHistogram({ channels }: AmplitudeStats): RmsHistogram {
  const used = channels.flatMap(({ hist }) => Array.from(hist.keys()).filter((bin) => hist[bin] > 0));
  const series = channels.map(({ hist }) => {
    const total = hist.reduce((sum, count) => sum + count, 0) || 1;
    return Array.from(hist, (count) => (100 * count) / total);
  });
  if (used.length === 0) return { lo: 0, hi: lastBin, series };
  return {
    lo: Math.max(0, Math.min(...used) - margin),
    hi: Math.min(lastBin, Math.max(...used) + margin),
    series,
  };
}
