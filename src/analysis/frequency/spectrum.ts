import { formatReading } from '../../core/decibels';
import { formatHz, noteOfFrequency } from '../../core/ui/plot/frequency-scale';

/** The spectra of two channels, in dB. Bin k is at k * rate / fft Hz. */
export interface Spectrum {
  readonly L: Float32Array;
  /** The same array as `L` for mono. */
  readonly R: Float32Array;
  readonly rate: number;
  readonly fft: number;
  /** The measured range, such as "Selection". */
  readonly label: string;
}

/** The levels of a channel, or of the mid signal. */
export interface SpectrumSeries {
  readonly name: 'L' | 'R' | 'M';
  readonly levels: Float32Array;
}

export const seriesNames = { L: 'Left', R: 'Right', M: 'Mid' };

/** Returns the channels that the setting selects. */
export function spectrumSeries({ L, R }: Spectrum, channel: string): SpectrumSeries[] {
  const left = { name: 'L', levels: L } as const;
  const right = { name: 'R', levels: R } as const;
  if (channel === 'left') return [left];
  if (channel === 'right') return [right];
  if (channel === 'mid') return [{ name: 'M', levels: L.map((level, bin) => meanPower(level, R[bin])) }];
  return L === R ? [left] : [left, right];
}

function meanPower(one: number, other: number): number {
  return one === other ? one : 10 * Math.log10((10 ** (one / 10) + 10 ** (other / 10)) / 2);
}

/**
 * Halves the FFT size until there is enough sound for a whole frame. Silence in the rest would lower all levels: by 6
 * dB if it is half of the frame.
 */
export function fitFftSize(fft: number, frames: number): number {
  while (fft > frames && fft > minFftSize) fft /= 2;
  return fft;
}
const minFftSize = 256;

/** Spectrum ballistics: instant attack, slow release. */
export function applyBallistics(levels: Float32Array, previous: Float32Array | undefined): Float32Array {
  if (previous?.length !== levels.length) return levels;
  return levels.map((level, bin) => (level > previous[bin] ? level : 0.6 * previous[bin] + 0.4 * level));
}

/**
 * The start positions of the frames to average: spread evenly over the range from start to end, and overlapping by half
 * a frame at most.
 */
export function averageFrameStarts(start: number, end: number, size: number, maxCount: number): number[] {
  const lastStart = end - start - size;
  const count = Math.max(1, Math.min(maxCount, Math.floor(lastStart / (size / 2)) + 1));
  return Array.from({ length: count }, (_, i) =>
    Math.round(start + (count > 1 ? (i * lastStart) / (count - 1) : 0)),
  );
}

/** "Selection: peak 440 Hz (A4) at -12.0 dB", of the loudest channel: in a phone call, the other may be silent. */
export function describePeak({ rate, fft, label }: Spectrum, series: readonly SpectrumSeries[]): string {
  const peaks = series.map(({ levels }) => {
    let bin = 1;
    for (let next = 2; next < levels.length; next++) if (levels[next] > levels[bin]) bin = next;
    const { offset, level } = interpolatePeak(levels, bin);
    return { frequency: ((bin + offset) * rate) / fft, level };
  });
  const { frequency, level } = peaks.reduce((loudest, peak) => (peak.level > loudest.level ? peak : loudest));
  const note = noteOfFrequency(frequency);
  return `${label}: peak ${formatHz(frequency)}${note ? ` (${note.name})` : ''} at ${formatReading(level, 1)} dB`;
}

/**
 * The share of the parabola's height above the highest bin that counts. Heuristic. With 1, tones between two bins read
 * up to 0.4 dB too high.
 */
const heightShare = 0.8;

/**
 * Finds a spectral peak between bins by parabolic interpolation: its offset from its highest bin, in bins, and its
 * level.
 */
function interpolatePeak(levels: Float32Array, bin: number): { offset: number; level: number } {
  const [before, highest, after] = levels.subarray(bin - 1, bin + 2);
  const isPeak = before <= highest && after <= highest && before + after < 2 * highest;
  if (!isPeak) return { offset: 0, level: highest };
  const offset = (after - before) / (4 * highest - 2 * before - 2 * after);
  return { offset, level: highest + (heightShare * (after - before) * offset) / 4 };
}

/** "440 Hz  A4 +0 ct  L -12.0 dB  R -14.5 dB" */
export function describeFrequency(
  frequency: number,
  { rate, fft }: Spectrum,
  series: readonly SpectrumSeries[],
): string {
  const note = noteOfFrequency(frequency);
  const bin = Math.round((frequency * fft) / rate);
  return [
    formatHz(frequency),
    ...(note ? [`${note.name} ${note.cents >= 0 ? '+' : ''}${note.cents} ct`] : []),
    ...series.map(({ name, levels }) => `${name} ${formatReading(levels[bin], 1)} dB`),
  ].join('  ');
}
