import { makeCepstrum, makeMelBands, measureLogBands } from '../spectra/mel-bands';
import { visitPowerSpectra } from '../spectra/power-spectra';

/** The features of an analysis frame. */
export type FeatureFrame = Float64Array;

const bands = 26;
const coefficients = 13;
const minFrequency = 80;
const maxFrequency = 7600;
const energyFloor = 1e-8;
const frameSeconds = 0.025;

/**
 * Computes mel-frequency cepstral coefficients (MFCC) every `hop` seconds, without the first one, which stands for the
 * level. Each coefficient is standardized over the whole signal.
 */
export function speechFeatures(
  channels: readonly Float32Array[],
  rate: number,
  hop = 0.01,
  onProgress?: (fraction: number) => void,
): FeatureFrame[] {
  const hopFrames = Math.max(1, Math.round(rate * hop));
  const size = 2 ** Math.round(Math.log2(rate * frameSeconds));
  const frames = Math.max(1, Math.ceil(channels[0].length / hopFrames));
  const melBands = makeMelBands(size, rate, {
    bands,
    low: minFrequency,
    high: Math.min(maxFrequency, rate / 2),
  });
  const writeCepstrum = makeCepstrum(bands, coefficients);
  const energies = new Float64Array(bands);
  const features: FeatureFrame[] = [];
  const visit = (power: Float64Array) => {
    measureLogBands(power, melBands, energyFloor, energies);
    const feature = new Float64Array(coefficients);
    writeCepstrum(energies, feature);
    features.push(feature);
  };
  visitPowerSpectra(channels, { size, hop: hopFrames, frames }, visit, onProgress);
  return normalizeFeatures(features);
}

/** Standardizes each coefficient to a mean of 0 and a standard deviation of 1, so that all have the same weight. */
export function normalizeFeatures(features: FeatureFrame[]): FeatureFrame[] {
  for (let k = 0; k < (features[0]?.length ?? 0); k++) {
    const mean = features.reduce((sum, feature) => sum + feature[k], 0) / features.length;
    const squares = features.reduce((sum, feature) => sum + (feature[k] - mean) ** 2, 0);
    const deviation = Math.sqrt(squares / features.length) || 1;
    for (const feature of features) feature[k] = (feature[k] - mean) / deviation;
  }
  return features;
}
