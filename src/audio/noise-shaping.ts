import { whiteningFilter } from './whitening-filter';

/** The order of the noise shaping filter. */
export const shapingOrder = 5;

/**
 * The range of the hearing threshold that counts, in dB. Where hearing is less sensitive than that, noise is not
 * limited any further.
 */
const thresholdRange = 50;
const bins = 256;

/**
 * Designs the error feedback filter of noise shaping for a sample rate, from the hearing threshold. Noise moves to
 * frequencies where hearing is insensitive: its total level rises, and around 3 kHz it is about 20 dB lower.
 */
export function designShaping(rate: number): readonly number[] {
  const thresholds = Array.from({ length: bins }, (_, i) => hearingThreshold(((i + 0.5) * rate) / 2 / bins));
  const lowest = Math.min(...thresholds);
  const weights = thresholds.map((db) => 10 ** (-Math.min(db - lowest, thresholdRange) / 10));
  const correlation = Array.from({ length: shapingOrder + 1 }, (_, lag) =>
    weights.reduce((sum, weight, i) => sum + weight * Math.cos((Math.PI * lag * (i + 0.5)) / bins), 0),
  );
  // Rounded, since the last digits differ between machines, and would end up in files.
  return whiteningFilter(correlation).map((coefficient) => Math.round(4096 * coefficient) / 4096);
}

/** The absolute threshold of hearing in dB, after Terhardt (1979). */
function hearingThreshold(frequency: number): number {
  const khz = frequency / 1000;
  return 3.64 * khz ** -0.8 - 6.5 * Math.exp(-0.6 * (khz - 3.3) ** 2) + 0.001 * khz ** 4;
}
