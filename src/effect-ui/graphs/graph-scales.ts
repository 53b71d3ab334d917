import { clamp } from '../../core/numbers';
import type { ControlScale } from '../../core/ui/controls/control-range';
import { frequencyScale, minLogFrequency } from '../../core/ui/plot/frequency-scale';

/** Frequencies as the ear spaces them, from 20 Hz to the top. What lies outside stands at the ends. */
export function logFrequencyScale(top = 20_000): ControlScale {
  const { toFrac, toHz } = frequencyScale({ log: true, lo: minLogFrequency, hi: top });
  return { toNormalized: (frequency) => clamp(toFrac(frequency), 0, 1), fromNormalized: toHz };
}

/** Frequencies as transforms space them, from 0 Hz to the top. Places give no frequency below the lowest. */
export function linearFrequencyScale(top: number, lowest = minLogFrequency): ControlScale {
  return {
    toNormalized: (frequency) => clamp(frequency / top, 0, 1),
    fromNormalized: (place) => Math.max(lowest, place * top),
  };
}

/** The highest frequency that graphs show of audio at this rate. */
export function topFrequency(rate: number): number {
  return Math.min(20_000, rate / 2);
}

/** A frequency so many semitones higher. */
export function transpose(frequency: number, semitones: number): number {
  return frequency * 2 ** (semitones / 12);
}
