import { clamp } from '../../core/numbers';
import type { ControlScale } from '../../core/ui/controls/control-range';
import { frequencyScale, minLogFrequency } from '../../core/ui/plot/frequency-scale';

/** A logarithmic frequency scale from 20 Hz to `top`. Frequencies outside are clamped. */
export function logFrequencyScale(top = 20_000): ControlScale {
  const { toFrac, toHz } = frequencyScale({ log: true, lo: minLogFrequency, hi: top });
  return { toNormalized: (frequency) => clamp(toFrac(frequency), 0, 1), fromNormalized: toHz };
}

/** A linear frequency scale from 0 Hz to `top`. Positions are converted to at least `lowest`. */
export function linearFrequencyScale(top: number, lowest = minLogFrequency): ControlScale {
  return {
    toNormalized: (frequency) => clamp(frequency / top, 0, 1),
    fromNormalized: (position) => Math.max(lowest, position * top),
  };
}

/** The highest frequency on graphs for a sample rate. */
export function topFrequency(rate: number): number {
  return Math.min(20_000, rate / 2);
}

/** Transposes a frequency by a number of semitones. */
export function transpose(frequency: number, semitones: number): number {
  return frequency * 2 ** (semitones / 12);
}
