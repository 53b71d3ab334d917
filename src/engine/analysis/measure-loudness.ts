import { gainToDb } from '../../core/ui/decibels';
import type { LoudnessResult } from './lufs-meter';
import { getAnalysisPool } from './pool';

const pieceFrames = 2 ** 18;

/** What of an audio state is measured. */
interface MeasuredAudio {
  readonly sampleRate: number;
  readonly channels: readonly {
    readonly length: number;
    toArray(start: number, end: number): Float32Array<ArrayBuffer>;
  }[];
}

/** The loudness of all channels together, with their highest peaks and their RMS level in dB. */
export interface LoudnessMeasurement extends LoudnessResult {
  truePeakDb: number;
  peakDb: number;
  rmsDb: number;
}

/** Measures all of some audio in a thread. */
export async function measureLoudness(
  { sampleRate: rate, channels }: MeasuredAudio,
  onProgress?: (fraction: number) => void,
): Promise<LoudnessMeasurement> {
  const length = channels[0]?.length ?? 0;
  const session = await getAnalysisPool().session({ kind: 'loudness', rate, channels: channels.length });
  let squares = 0;
  let peak = 0;
  try {
    for (let start = 0; start < length; start += pieceFrames) {
      const end = Math.min(length, start + pieceFrames);
      const piece = channels.map((channel) => channel.toArray(start, end));
      for (const samples of piece) {
        for (const sample of samples) {
          squares += sample * sample;
          if (Math.abs(sample) > peak) peak = Math.abs(sample);
        }
      }
      await session.push(piece);
      onProgress?.(end / length);
    }
  } catch (error) {
    await session.close().catch(() => {});
    throw error;
  }
  const { loudness } = await session.close();
  return {
    ...loudness,
    truePeakDb: gainToDb(Math.max(0, ...loudness.truePeak)),
    peakDb: gainToDb(peak),
    rmsDb: gainToDb(Math.sqrt(squares / (length * channels.length)) || 0),
  };
}
