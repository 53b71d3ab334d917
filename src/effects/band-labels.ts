import { roundTo } from '../core/numbers';

/** "31.5 Hz", "1.25 kHz" */
export function frequencyLabel(frequency: number): string {
  return frequency < 1000 ? `${frequency} Hz` : `${roundTo(frequency / 1000, 2)} kHz`;
}

/** A short label for narrow controls: "31", "1.25k" */
export function shortFrequencyLabel(frequency: number): string {
  return frequency < 1000 ? `${Math.floor(frequency)}` : `${roundTo(frequency / 1000, 2)}k`;
}
