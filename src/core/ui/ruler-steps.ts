import { formatClock, getBeatSeconds, type TimeOptions } from './time-format';

const rulerSteps = [
  0.00001, 0.00002, 0.00005, 0.0001, 0.0002, 0.0005, 0.001, 0.002, 0.005, 0.01, 0.02, 0.05, 0.1, 0.2, 0.5, 1,
  2, 5, 10, 15, 30, 60, 120, 300, 600, 900, 1800, 3600,
];

/** The distance in seconds between the labels of a time ruler, so that they are at least `spacing` pixels apart. */
export function pickTimeRulerStep(secondsPerPixel: number, spacing = 80): number {
  const needed = secondsPerPixel * spacing;
  return rulerSteps.find((step) => step >= needed) ?? Math.ceil(needed / 3600) * 3600;
}

/** Formats a ruler label with as many decimals as the step needs. */
export function formatRulerSeconds(seconds: number, step: number): string {
  if (step >= 60) return formatClock(Math.round(seconds));
  const decimals = Math.max(1, -Math.floor(Math.log10(step)));
  const rounded = Number(seconds.toFixed(decimals));
  if (rounded < 60) return rounded.toFixed(decimals);
  const [, fraction] = rounded.toFixed(decimals).split('.');
  return `${formatClock(Math.floor(rounded))}.${fraction}`;
}

/** The distance in frames between the lines of a ruler in bars and beats, at least `spacing` pixels. */
export function pickBeatRulerStep(
  framesPerPixel: number,
  rate: number,
  options: TimeOptions,
  spacing = 12,
): number {
  const beat = getBeatSeconds(options) * rate;
  const subdivisions = Math.max(1, Math.round(options.subdivisions || 1));
  const bar = beat * (options.beatsPerBar || 4);
  const partsOfBeat = [64, 32, 16, 8, 4, 2, 1]
    .filter((ticks) => ticks <= subdivisions && subdivisions % ticks === 0)
    .map((ticks) => (beat * ticks) / subdivisions);
  const bars = Array.from({ length: 13 }, (_, power) => bar * 2 ** power);
  const steps = [...partsOfBeat, beat, ...bars].sort((a, b) => a - b);
  return steps.find((step) => step / framesPerPixel >= spacing) ?? steps.at(-1)!;
}
