import { fft } from './fft';

export interface FrameGrid {
  /** Samples in a frame, a power of two. */
  readonly size: number;
  /** Samples from one frame to the next. */
  readonly hop: number;
  /** The number of frames. */
  readonly frames: number;
}

/** Frames between two progress reports. */
const progressInterval = 500;

/**
 * Computes the power spectra of successive frames (STFT), for the average of all channels. Frames have Hann windows
 * that are centred on multiples of the hop, with silence around the signal. The array is reused after `visit` returns.
 */
export function visitPowerSpectra(
  channels: readonly Float32Array[],
  { size, hop, frames }: FrameGrid,
  visit: (power: Float64Array, frame: number) => void,
  onProgress?: (fraction: number) => void,
): void {
  const window = Float64Array.from(
    { length: size },
    (_, n) => (0.5 - 0.5 * Math.cos((2 * Math.PI * n) / size)) / channels.length,
  );
  const re = new Float64Array(size);
  const im = new Float64Array(size);
  const even = new Float64Array(size / 2 + 1);
  const odd = new Float64Array(size / 2 + 1);
  // Two real frames share a complex transform.
  for (let frame = 0; frame < frames; frame += 2) {
    readWindowed(channels, frame * hop - size / 2, window, re);
    if (frame + 1 < frames) readWindowed(channels, (frame + 1) * hop - size / 2, window, im);
    else im.fill(0);
    fft(re, im);
    separatePowers(re, im, even, odd);
    visit(even, frame);
    if (frame + 1 < frames) visit(odd, frame + 1);
    if (frame % progressInterval === 0) onProgress?.(frame / frames);
  }
  onProgress?.(1);
}

/** Separates the power spectra of two real signals from the spectrum of both as one complex signal. */
function separatePowers(re: Float64Array, im: Float64Array, first: Float64Array, second: Float64Array): void {
  const { length } = re;
  for (let k = 0; k < first.length; k++) {
    const mirror = (length - k) & (length - 1);
    const sumRe = re[k] + re[mirror];
    const sumIm = im[k] + im[mirror];
    const differenceRe = re[k] - re[mirror];
    const differenceIm = im[k] - im[mirror];
    first[k] = (sumRe * sumRe + differenceIm * differenceIm) / 4;
    second[k] = (sumIm * sumIm + differenceRe * differenceRe) / 4;
  }
}

function readWindowed(
  channels: readonly Float32Array[],
  start: number,
  window: Float64Array,
  target: Float64Array,
): void {
  target.fill(0);
  for (const samples of channels) {
    const end = Math.min(window.length, samples.length - start);
    for (let n = Math.max(0, -start); n < end; n++) target[n] += samples[start + n] * window[n];
  }
}
