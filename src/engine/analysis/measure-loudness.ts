import { gainToDb } from '../../core/decibels';
import type { LoudnessResult } from './lufs-meter';
import { type MeasuredAudio, measureParts } from './measure-parts';

/** The loudness of all channels together, with their highest peaks and their RMS level in dB. */
export interface LoudnessMeasurement extends LoudnessResult {
  truePeakDb: number;
  peakDb: number;
  rmsDb: number;
}

/** Measures the loudness of whole audio, in parallel. */
export async function measureLoudness(
  audio: MeasuredAudio,
  onProgress?: (fraction: number) => void,
): Promise<LoudnessMeasurement> {
  const { parts, loudness } = await measureParts('loudness', audio, { onProgress });
  const samples = audio.channels.length * (audio.channels[0]?.length ?? 0);
  const squares = parts.reduce((sum, part) => sum + part.squares, 0);
  return {
    ...loudness,
    truePeakDb: gainToDb(Math.max(0, ...loudness.truePeak)),
    peakDb: gainToDb(Math.max(0, ...loudness.samplePeak)),
    rmsDb: gainToDb(Math.sqrt(squares / samples) || 0),
  };
}
