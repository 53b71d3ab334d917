import { isRecord } from '../../../core/setting-validators';

/** In dB per octave. */
export type CrossoverSlope = 24 | 48;

/** The crossover frequencies in Hz, in ascending order, and the slope of their filters. */
export interface Crossovers {
  readonly crossovers: readonly number[];
  readonly slope: CrossoverSlope;
}

/** A named set of crossover frequencies. Without `slope`, the current slope is kept. */
export interface BandPreset {
  readonly name: string;
  readonly crossovers: readonly number[];
  readonly slope?: CrossoverSlope;
}

export const crossoverSlopes: readonly (readonly [slope: CrossoverSlope, label: string])[] = [
  [24, '24 dB/octave'],
  [48, '48 dB/octave (steeper)'],
];
export const bandMinFrequency = 20;
const maxBands = 8;
/** The minimum ratio between adjacent crossovers, and their maximum as a share of the Nyquist frequency. */
const minRatio = 1.06;
const maxNyquistShare = 0.98;

export const builtInBandPresets: readonly BandPreset[] = [
  { name: '(Default)', crossovers: [2000] },
  { name: 'Low / Mid / High', crossovers: [250, 4000] },
  { name: 'Four Bands', crossovers: [150, 1000, 6000] },
  { name: 'Speech Bands', crossovers: [300, 1000, 3400] },
  { name: 'Five Bands, Mastering', crossovers: [120, 500, 2500, 8000] },
];

/** Validates crossovers in ascending order. Returns the error message, or an empty string. */
export function crossoverError(crossovers: readonly number[], rate: number): string {
  if (crossovers.some((frequency) => !(frequency >= bandMinFrequency && frequency < rate / 2))) {
    return `Crossovers must be between ${bandMinFrequency} Hz and ${Math.floor(rate / 2) - 1} Hz.`;
  }
  const close = crossovers.some((frequency, i) => i > 0 && !(frequency > 1.05 * crossovers[i - 1]));
  return close ? 'Crossovers must be at least 5% apart.' : '';
}

/** Returns the default crossovers for a number of bands, spaced logarithmically. */
export function defaultCrossovers(count: number, rate: number): number[] {
  if (count === 2) return [1000];
  const top = Math.min(12_000, 0.45 * rate);
  return Array.from({ length: count - 1 }, (_, i) => {
    const frequency = 60 * (top / 60) ** ((i + 1) / count);
    return roundTo(frequency, frequency >= 1000 ? 100 : 10);
  });
}

/** Moves a crossover as far as the adjacent ones permit. */
export function moveCrossover(
  crossovers: readonly number[],
  index: number,
  frequency: number,
  rate: number,
): number[] {
  const lowest = index > 0 ? crossovers[index - 1] * minRatio : bandMinFrequency;
  const highest =
    index < crossovers.length - 1 ? crossovers[index + 1] / minRatio : (maxNyquistShare * rate) / 2;
  return crossovers.with(index, roundCrossover(Math.min(highest, Math.max(lowest, frequency))));
}

export function roundCrossover(frequency: number): number {
  if (frequency >= 10_000) return roundTo(frequency, 100);
  if (frequency >= 1000) return roundTo(frequency, 10);
  return frequency >= 100 ? Math.round(frequency) : Math.round(frequency * 10) / 10;
}

/** Changes the number of bands. Fewer bands drop the highest crossovers, more bands get the defaults. */
export function changeBandCount(crossovers: readonly number[], count: number, rate: number): number[] {
  return count <= crossovers.length + 1 ? crossovers.slice(0, count - 1) : defaultCrossovers(count, rate);
}

/** Returns the crossovers of a preset that are possible at a sample rate. */
export function fitCrossovers({ crossovers }: BandPreset, rate: number): number[] {
  const fitting = crossovers
    .filter((frequency) => frequency < (maxNyquistShare * rate) / 2)
    .slice(0, maxBands - 1);
  return fitting.length > 0 ? fitting : defaultCrossovers(2, rate);
}

export function findBandPreset(
  presets: readonly BandPreset[],
  { crossovers, slope }: Crossovers,
): BandPreset | undefined {
  return presets.find(
    (preset) =>
      preset.crossovers.length === crossovers.length &&
      preset.crossovers.every((frequency, i) => Math.abs(frequency - crossovers[i]) <= 0.05) &&
      (preset.slope ?? slope) === slope,
  );
}

/** Returns the valid presets among stored ones. */
export function readBandPresets(stored: readonly unknown[]): BandPreset[] {
  return stored.filter(
    (preset): preset is BandPreset =>
      isRecord(preset) &&
      typeof preset.name === 'string' &&
      isFrequencyList(preset.crossovers) &&
      [24, 48, undefined].includes(preset.slope as number),
  );
}

export function isFrequencyList(value: unknown): value is number[] {
  return Array.isArray(value) && value.length > 0 && value.length < maxBands && value.every(Number.isFinite);
}

export function bandRanges(
  crossovers: readonly number[],
  nyquist: number,
): { min: number; max: number; width: number }[] {
  const edges = [0, ...crossovers, nyquist];
  return edges.slice(1).map((max, i) => ({ min: edges[i], max, width: max - edges[i] }));
}

/** Formats a frequency such as "1235 Hz" or "87.3 Hz". */
export function formatBandHz(frequency: number): string {
  return `${frequency >= 1000 ? Math.round(frequency) : Math.round(frequency * 10) / 10} Hz`;
}

/** Formats the edge of a band for file names, such as "2.5 kHz" or "120 Hz". */
export function formatBandEdge(frequency: number): string {
  return frequency >= 1000 ? `${Number((frequency / 1000).toFixed(1))} kHz` : `${frequency} Hz`;
}

/** The frequency axis of the graph. Positions are fractions of its width. */
export function frequencyAxis(
  top: number,
  log: boolean,
): { toX(hz: number): number; toHz(x: number): number } {
  if (!log) return { toX: (frequency) => frequency / top, toHz: (x) => x * top };
  const span = Math.log(top / bandMinFrequency);
  return {
    toX: (frequency) => Math.log(Math.max(bandMinFrequency, frequency) / bandMinFrequency) / span,
    toHz: (x) => bandMinFrequency * Math.exp(x * span),
  };
}

function roundTo(value: number, step: number): number {
  return Math.round(value / step) * step;
}
