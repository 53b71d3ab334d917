/*
 * Decides how to bring a file to a target loudness: leave it, apply gain, or apply gain with
 * limiting. `planLoudnessMatch` returns at the first case that fits, so the order of its checks
 * matters. `signedGain` turns a plan into text.
 */
import { formatReading } from '../../core/decibels';
import type { LoudnessMeasurement } from '../../engine/analysis/measure-loudness';
import type { MatchLoudnessSettings } from './settings';

/** The planned change of a file. */
export interface LoudnessMatchPlan {
  readonly action: 'skip' | 'gain' | 'limit';
  readonly gainDb: number;
  /** The status to show. Empty for a plain gain. */
  readonly note: string;
}

type Measured = Pick<LoudnessMeasurement, 'integrated' | 'truePeakDb'>;

export function planLoudnessMatch(
  { integrated, truePeakDb }: Measured,
  { target, tolerance, peak, limit }: MatchLoudnessSettings,
): LoudnessMatchPlan {
  const gainDb = target - integrated;
  if (!Number.isFinite(integrated)) return skip('Too quiet or too short to measure');
  // A file within tolerance is still changed when its true peak is above the ceiling.
  if (Math.abs(gainDb) <= tolerance && truePeakDb <= peak) return skip('Already within tolerance');
  if (truePeakDb + gainDb <= peak) return { action: 'gain', gainDb, note: '' };
  if (limit) return { action: 'limit', gainDb, note: 'Gain with limiting' };
  // For -30 LUFS with a -5 dB peak, target -23 and ceiling -1, the wanted 7 dB would peak at +2.
  // The gain becomes 4 dB, and the file reaches -26 LUFS.
  const headroomDb = peak - truePeakDb;
  return { action: 'gain', gainDb: headroomDb, note: limitedNote(integrated + headroomDb) };
}

/** The note for a file that stays below the target because of its peaks. */
export function limitedNote(reached: number): string {
  return `Limited to ${formatReading(reached, 1)} LUFS by the true peak ceiling`;
}

function skip(note: string): LoudnessMatchPlan {
  return { action: 'skip', gainDb: 0, note };
}

/** "+3.0 dB". */
export function signedGain({ gainDb }: LoudnessMatchPlan): string {
  // Rounding comes before the choice of the sign, so -0.04 gives "+0.0 dB" and not "-0.0 dB".
  const rounded = Math.round(gainDb * 10) / 10;
  return `${rounded < 0 ? '-' : '+'}${Math.abs(rounded).toFixed(1)} dB`;
}
