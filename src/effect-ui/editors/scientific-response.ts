import {
  type BiquadCoefficients,
  cascadeResponseDb,
  groupDelayMs,
  phaseResponseDeg,
} from '../../effects/filter-design';

/** The views of a filter, with the theme colours of their curves. */
export const scientificViews = [
  { id: 'db', label: 'Frequency Response (dB)', color: '--wave-2' },
  { id: 'phase', label: 'Phase (deg)', color: '--playhead' },
  { id: 'delay', label: 'Group Delay (ms)', color: '--envelope-vol' },
] as const;

export type ScientificView = (typeof scientificViews)[number]['id'];

/** A curve with its vertical axis. */
export interface ScientificResponse {
  readonly values: Float32Array;
  readonly top: number;
  readonly bottom: number;
  /** The distance of the grid lines. */
  readonly step: number;
}

/** Calculates the response of a cascade for a view. `gain` is added to the level, in dB. */
export function scientificResponse(
  view: ScientificView,
  sections: readonly BiquadCoefficients[],
  frequencies: ArrayLike<number>,
  rate: number,
  gain: number,
): ScientificResponse {
  if (view === 'phase') {
    const values = phaseResponseDeg(sections, frequencies, rate);
    return { values, top: 180, bottom: -180, step: 45 };
  }
  if (view === 'delay') {
    const values = groupDelayMs(sections, frequencies, rate);
    const top = roundUpTo125(1.1 * Math.max(1, ...values.filter(Number.isFinite)));
    return { values, top, bottom: 0, step: top / 5 };
  }
  const values = cascadeResponseDb(sections, frequencies, rate, gain);
  return { values, top: 10, bottom: -60, step: 10 };
}

/** Rounds up to 1, 2 or 5 times a power of ten. */
function roundUpTo125(value: number): number {
  const power = 10 ** Math.ceil(Math.log10(value));
  return [power / 10, power / 5, power / 2].find((top) => top >= value) ?? power;
}
