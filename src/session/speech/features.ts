import { makeCepstrum, makeMelBands, measureLogBands } from '../spectra/mel-bands';
import { visitPowerSpectra } from '../spectra/power-spectra';

/** What speech sounds like at one moment, in numbers that can be compared. */
export type FeatureFrame = Float64Array;

const bands = 26;
const coefficients = 13;
const lowest = 80;
const highest = 7600;
const faintest = 1e-8;
const frameSeconds = 0.025;

/**
 * Describes speech every `hop` seconds by the shape of its spectrum (mel-frequency cepstral coefficients, without the
 * one for loudness), each coefficient with a mean of 0 and a deviation of 1 over the whole signal.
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
  const melBands = makeMelBands(size, rate, { bands, low: lowest, high: Math.min(highest, rate / 2) });
  const writeCepstrum = makeCepstrum(bands, coefficients);
  const energies = new Float64Array(bands);
  const features: FeatureFrame[] = [];
  const visit = (power: Float64Array) => {
    measureLogBands(power, melBands, faintest, energies);
    const feature = new Float64Array(coefficients);
    writeCepstrum(energies, feature);
    features.push(feature);
  };
  visitPowerSpectra(channels, { size, hop: hopFrames, frames }, visit, onProgress);
  return normalizeFeatures(features);
}

/** Takes the mean from each coefficient and divides it by its deviation, so that all of them count alike. */
export function normalizeFeatures(features: FeatureFrame[]): FeatureFrame[] {
  for (let k = 0; k < (features[0]?.length ?? 0); k++) {
    const mean = features.reduce((sum, feature) => sum + feature[k], 0) / features.length;
    const squares = features.reduce((sum, feature) => sum + (feature[k] - mean) ** 2, 0);
    const deviation = Math.sqrt(squares / features.length) || 1;
    for (const feature of features) feature[k] = (feature[k] - mean) / deviation;
  }
  return features;
}
