import { makeCepstrum, makeMelBands, measureLogBands } from '../spectra/mel-bands';
import { visitPowerSpectra } from '../spectra/power-spectra';

/** Spectral features of music for each analysis frame. */
export interface FrameFeatures {
  /** Samples from one frame to the next. */
  readonly hop: number;
  readonly size: number;
  readonly frames: number;
  /** The spectral flux: the sum of the increases of all bands since the previous frame. */
  readonly flux: Float32Array;
  /** The increase in amplitude of the lowest octaves, mainly from kick drums. */
  readonly bassFlux: Float32Array;
  readonly level: Float32Array;
  /** `cepstrumSize` values per frame. */
  readonly ceps: Float32Array;
  /** `pitchClasses` values per frame, beginning with A. */
  readonly chroma: Float32Array;
}

export const cepstrumSize = 12;
export const pitchClasses = 12;

const frameSeconds = 0.046;
const bands = 40;
const minFrequency = 30;
const maxFrequency = 11000;
const energyFloor = 1e-10;
/** In Hz. */
const maxBassFrequency = 120;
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
  const melBands = makeMelBands(size, rate, {
    bands,
    low: minFrequency,
    high: Math.min(maxFrequency, rate / 2),
  });
  const classes = chromaBinMap(size, rate);
  const writeCepstrum = makeCepstrum(bands, cepstrumSize);
  const flux = new Float32Array(frames);
  const bassFlux = new Float32Array(frames);
  const bassBins = Math.max(1, Math.round((maxBassFrequency * size) / rate));
  let previousBass = 0;
  const level = new Float32Array(frames);
  const ceps = new Float32Array(frames * cepstrumSize);
  const chroma = new Float32Array(frames * pitchClasses);
  let energies = new Float64Array(bands);
  let previousEnergies = new Float64Array(bands);
  const visit = (power: Float64Array, frame: number) => {
    measureLogBands(power, melBands, energyFloor, energies);
    let sum = 0;
    let increase = 0;
    for (let band = 0; band < bands; band++) {
      sum += energies[band];
      increase += Math.max(0, energies[band] - previousEnergies[band]);
    }
    level[frame] = sum / bands;
    flux[frame] = frame === 0 ? 0 : increase;
    let bass = 0;
    for (let bin = 1; bin <= bassBins; bin++) bass += power[bin];
    bass = Math.sqrt(bass);
    bassFlux[frame] = Math.max(0, bass - previousBass);
    previousBass = bass;
    writeCepstrum(energies, ceps, frame * cepstrumSize);
    addChroma(power, classes, chroma, frame * pitchClasses);
    [previousEnergies, energies] = [energies, previousEnergies];
  };
  visitPowerSpectra([samples], { size, hop, frames }, visit, onProgress);
  return { hop, size, frames, flux, bassFlux, level, ceps, chroma };
}

function addChroma(power: Float64Array, classes: Int8Array, target: Float32Array, at: number): void {
  for (let bin = 1; bin < classes.length; bin++) {
    if (classes[bin] >= 0) target[at + classes[bin]] += Math.sqrt(power[bin]);
  }
}

/** The pitch class of each bin, 0 for A. -1: outside of the frequency range. */
function chromaBinMap(size: number, rate: number): Int8Array {
  return Int8Array.from({ length: size / 2 + 1 }, (_, bin) => {
    const frequency = (bin * rate) / size;
    if (frequency < chromaRange.low || frequency > chromaRange.high) return -1;
    const semitones = Math.round(pitchClasses * Math.log2(frequency / concertA));
    return ((semitones % pitchClasses) + pitchClasses) % pitchClasses;
  });
}

/**
 * Subtracts the moving average over `radius` frames on each side from a flux, keeps positive values, and scales them to
 * an RMS of 1.
 */
export function onsetEnvelope(flux: Float32Array, radius = 12): Float32Array {
  const onsets = new Float32Array(flux.length);
  const sums = new Float64Array(flux.length + 1);
  for (let i = 0; i < flux.length; i++) sums[i + 1] = sums[i] + flux[i];
  let squares = 0;
  for (let i = 0; i < flux.length; i++) {
    const start = Math.max(0, i - radius);
    const end = Math.min(flux.length, i + radius + 1);
    const onset = Math.max(0, flux[i] - (sums[end] - sums[start]) / (end - start));
    onsets[i] = onset;
    squares += onset * onset;
  }
  const scale = Math.sqrt(squares / Math.max(1, flux.length)) || 1;
  return onsets.map((onset) => onset / scale);
}
