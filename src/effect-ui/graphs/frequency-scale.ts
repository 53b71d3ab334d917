import type { ControlScale } from '../../core/ui/controls/control-range';

/** Where graphs of frequencies begin, in Hz. */
export const lowestFrequency = 20;

/** Frequencies as the ear spaces them, from 20 Hz to the top. What lies outside stands at the ends. */
export function frequencyScale(top = 20_000): ControlScale {
  const span = Math.log(top / lowestFrequency);
  return {
    placeOf: (frequency) =>
      Math.log(Math.min(top, Math.max(lowestFrequency, frequency)) / lowestFrequency) / span,
    valueAt: (place) => lowestFrequency * Math.exp(place * span),
  };
}

/** Frequencies as transforms space them, from 0 Hz to the top. Places give no frequency below the lowest. */
export function linearFrequencyScale(top: number, lowest = lowestFrequency): ControlScale {
  return {
    placeOf: (frequency) => Math.min(1, Math.max(0, frequency / top)),
    valueAt: (place) => Math.max(lowest, place * top),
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
