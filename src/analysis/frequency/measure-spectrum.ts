import type { AudioDocument } from '../../audio/audio-document';
import type { SampleChannel } from '../../audio/samples';
import { clamp } from '../../core/numbers';
import { getAnalysisPool } from '../../engine/analysis/pool';
import type { FrequencyAnalysisSettings } from './settings';
import { averageFrameStarts, fitFftSize, type Spectrum } from './spectrum';

export interface ScanRange {
  readonly document: AudioDocument;
  readonly start: number;
  readonly end: number;
}

/** The maximum number of frames to average. More would hardly change the spectrum. */
const maxFrames = 128;
const maxScannedFrames = 256;

/**
 * Measures the average spectrum of the scanned range or of the selection. If that is shorter than a frame: the spectrum
 * of the frame around the cursor.
 */
export async function measureSpectrum(
  document: AudioDocument,
  scanned: ScanRange | null,
  { fft: fftSize, window }: FrequencyAnalysisSettings,
): Promise<Spectrum> {
  const { state, cursor, length } = document;
  const fft = fitFftSize(fftSize, length);
  const { start, end } = scanned ?? document.selection;
  const isRange = end - start >= fft;
  const starts = isRange
    ? averageFrameStarts(start, end, fft, scanned ? maxScannedFrames : maxFrames)
    : [Math.round(clamp(cursor - fft / 2, 0, Math.max(0, length - fft)))];
  const measure = (channel: SampleChannel) => {
    const samples = new Float32Array(starts.length * fft);
    starts.forEach((from, i) => channel.read(from, samples, i * fft, fft));
    return getAnalysisPool().call(
      { op: 'average', size: fft, window, hop: fft, frames: starts.length, samples },
      [samples],
    );
  };
  const [L, R = L] = await Promise.all(state.channels.slice(0, 2).map(measure));
  const range = isRange ? 'Selection' : 'Playhead';
  const scan = start === 0 && end === length ? 'Whole file' : 'Scanned selection';
  return { L, R, rate: state.sampleRate, fft, label: scanned ? scan : range };
}
