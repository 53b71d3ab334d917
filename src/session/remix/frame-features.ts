import { makeCepstrum, makeMelBands, measureLogBands } from '../spectra/mel-bands';
import { visitPowerSpectra } from '../spectra/power-spectra';

/** What music sounds like, frame by frame. */
export interface FrameFeatures {
  /** Samples from one frame to the next. */
  readonly hop: number;
  readonly size: number;
  readonly frames: number;
  /** How much louder the bands became since the frame before. */
  readonly flux: Float32Array;
  /** How much louder the lowest octaves became, as amplitude: kick drums, above all. */
  readonly thump: Float32Array;
  readonly level: Float32Array;
  /** `cepstrumSize` values a frame: the shape of the spectrum. */
  readonly ceps: Float32Array;
  /** `pitchClasses` values a frame, from A on. */
  readonly chroma: Float32Array;
}

export const cepstrumSize = 12;
export const pitchClasses = 12;

const frameSeconds = 0.046;
const bands = 40;
const lowest = 30;
const highest = 11000;
const faintest = 1e-10;
/** In Hz. */
const thumpTop = 120;
const chromaRange = { low: 55, high: 5000 };
const concertA = 440;

export function frameFeatures(
  samples: Float32Array,
  rate: number,
  onProgress?: (fraction: number) => void,
): FrameFeatures {
  const size = 2 ** Math.round(Math.log2(frameSeconds * rate));
  const hop = size / 4;
  const frames = Math.max(1, Math.ceil(samples.length / hop));
  const melBands = makeMelBands(size, rate, { bands, low: lowest, high: Math.min(highest, rate / 2) });
  const classes = chromaBinMap(size, rate);
  const writeCepstrum = makeCepstrum(bands, cepstrumSize);
  const flux = new Float32Array(frames);
  const thump = new Float32Array(frames);
  const thumpBins = Math.max(1, Math.round((thumpTop * size) / rate));
  let lowBefore = 0;
  const level = new Float32Array(frames);
  const ceps = new Float32Array(frames * cepstrumSize);
  const chroma = new Float32Array(frames * pitchClasses);
  let energies = new Float64Array(bands);
  let before = new Float64Array(bands);
  const visit = (power: Float64Array, frame: number) => {
    measureLogBands(power, melBands, faintest, energies);
    let sum = 0;
    let rise = 0;
    for (let band = 0; band < bands; band++) {
      sum += energies[band];
      rise += Math.max(0, energies[band] - before[band]);
    }
    level[frame] = sum / bands;
    flux[frame] = frame === 0 ? 0 : rise;
    let low = 0;
    for (let bin = 1; bin <= thumpBins; bin++) low += power[bin];
    low = Math.sqrt(low);
    thump[frame] = Math.max(0, low - lowBefore);
    lowBefore = low;
    writeCepstrum(energies, ceps, frame * cepstrumSize);
    addChroma(power, classes, chroma, frame * pitchClasses);
    [before, energies] = [energies, before];
  };
  visitPowerSpectra([samples], { size, hop, frames }, visit, onProgress);
  return { hop, size, frames, flux, thump, level, ceps, chroma };
}

function addChroma(power: Float64Array, classes: Int8Array, target: Float32Array, at: number): void {
  for (let bin = 1; bin < classes.length; bin++) {
    if (classes[bin] >= 0) target[at + classes[bin]] += Math.sqrt(power[bin]);
  }
}

/** The pitch class of each bin, 0 for A; -1 for bins that are too low or too high to tell. */
function chromaBinMap(size: number, rate: number): Int8Array {
  return Int8Array.from({ length: size / 2 + 1 }, (_, bin) => {
    const frequency = (bin * rate) / size;
    if (frequency < chromaRange.low || frequency > chromaRange.high) return -1;
    const semitones = Math.round(pitchClasses * Math.log2(frequency / concertA));
    return ((semitones % pitchClasses) + pitchClasses) % pitchClasses;
  });
}

/** How much each frame stands out from those within `reach` frames, with a root mean square of 1. */
export function onsetEnvelope(flux: Float32Array, reach = 12): Float32Array {
  const onsets = new Float32Array(flux.length);
  const sums = new Float64Array(flux.length + 1);
  for (let i = 0; i < flux.length; i++) sums[i + 1] = sums[i] + flux[i];
  let squares = 0;
  for (let i = 0; i < flux.length; i++) {
    const start = Math.max(0, i - reach);
    const end = Math.min(flux.length, i + reach + 1);
    const onset = Math.max(0, flux[i] - (sums[end] - sums[start]) / (end - start));
    onsets[i] = onset;
    squares += onset * onset;
  }
  const scale = Math.sqrt(squares / Math.max(1, flux.length)) || 1;
  return onsets.map((onset) => onset / scale);
}
