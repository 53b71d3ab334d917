import { whitenerOf } from './whitener';

/** How many rounding errors each sample makes up for. */
export const shapingOrder = 5;

/** What the ear hears so many dB less well than it hears best may hold as much noise as it will. */
const leastSensitive = 50;
const places = 256;

/**
 * How much of each of the last rounding errors to take back, so that what is left of them is heard least at this sample
 * rate. The noise gathers where the ear is deaf: it becomes louder in all, and about 20 dB quieter around 3 kHz.
 */
export function designShaping(rate: number): readonly number[] {
  const thresholds = Array.from({ length: places }, (_, i) =>
    hearingThreshold(((i + 0.5) * rate) / 2 / places),
  );
  const lowest = Math.min(...thresholds);
  const weights = thresholds.map((db) => 10 ** (-Math.min(db - lowest, leastSensitive) / 10));
  const correlation = Array.from({ length: shapingOrder + 1 }, (_, lag) =>
    weights.reduce((sum, weight, i) => sum + weight * Math.cos((Math.PI * lag * (i + 0.5)) / places), 0),
  );
  // Coarse steps keep the last digits, which differ between machines, out of the files.
  return whitenerOf(correlation).map((share) => Math.round(4096 * share) / 4096);
}

/** The quietest tone that is heard at a frequency, in dB, after Terhardt (1979). */
function hearingThreshold(frequency: number): number {
  const khz = frequency / 1000;
  return 3.64 * khz ** -0.8 - 6.5 * Math.exp(-0.6 * (khz - 3.3) ** 2) + 0.001 * khz ** 4;
}
