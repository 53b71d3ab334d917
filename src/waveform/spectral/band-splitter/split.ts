import { type BiquadCoefficients, cornerAt, shapes } from '../../../effects/filter-design/sections';
import type { CrossoverSlope } from './crossovers';

type Samples = Float32Array<ArrayBuffer>;

/** The Q factors of the Butterworth filters that, applied twice, form Linkwitz-Riley filters. */
const butterworthQ: Record<CrossoverSlope, readonly number[]> = {
  24: [Math.SQRT1_2],
  48: [0.5411961, 1.306563],
};

/**
 * Designs one side of a Linkwitz-Riley crossover as biquad sections. "allpass" has the phase response of both sides
 * together, with constant gain.
 */
export function crossoverSections(
  kind: 'lowpass' | 'highpass' | 'allpass',
  frequency: number,
  rate: number,
  slope: CrossoverSlope,
): BiquadCoefficients[] {
  const usable = Math.min(0.499 * rate, Math.max(1, frequency));
  const corners = butterworthQ[slope].map((q) => cornerAt(rate, usable, q));
  if (kind === 'allpass') return corners.map((corner) => shapes.bell(corner, -1, 1));
  return [...corners, ...corners].map((corner) => shapes[kind](corner));
}

/** Biquad sections in series. Keeps its state between calls. */
class BiquadCascade {
  readonly #sections: readonly { coefficients: BiquadCoefficients; memory: Float64Array }[];

  constructor(sections: readonly BiquadCoefficients[]) {
    this.#sections = sections.map((coefficients) => ({ coefficients, memory: new Float64Array(4) }));
  }

  run(samples: Float32Array): Samples {
    const filtered = new Float32Array(samples);
    for (const { coefficients, memory } of this.#sections) {
      const { b0, b1, b2, a1, a2 } = coefficients;
      let [x1, x2, y1, y2] = memory;
      for (let i = 0; i < filtered.length; i++) {
        const x = filtered[i];
        const y = b0 * x + b1 * x1 + b2 * x2 - a1 * y1 - a2 * y2;
        x2 = x1;
        x1 = x;
        y2 = y1;
        y1 = y;
        filtered[i] = y;
      }
      memory.set([x1, x2, y1, y2]);
    }
    return filtered;
  }
}

/**
 * Splits one channel into bands by Linkwitz-Riley crossovers. The sum of all bands equals the input except for its
 * phase: each band passes all-pass filters that match the phase shift of the crossovers above it, since the bands would
 * otherwise partly cancel each other.
 */
export class BandSplitter {
  readonly #low: BiquadCascade[];
  readonly #high: BiquadCascade[];
  readonly #phaseCompensation: BiquadCascade[];

  constructor(crossovers: readonly number[], rate: number, slope: CrossoverSlope = 24) {
    const sorted = crossovers.toSorted((a, b) => a - b);
    const sections = (kind: Parameters<typeof crossoverSections>[0], frequency: number) =>
      crossoverSections(kind, frequency, rate, slope);
    this.#low = sorted.map((frequency) => new BiquadCascade(sections('lowpass', frequency)));
    this.#high = sorted.map((frequency) => new BiquadCascade(sections('highpass', frequency)));
    this.#phaseCompensation = sorted.map(
      (_, band) =>
        new BiquadCascade(sorted.slice(band + 1).flatMap((frequency) => sections('allpass', frequency))),
    );
  }

  /** Splits the next samples. Returns the lowest band first. */
  split(samples: Float32Array): Samples[] {
    let rest = samples;
    const bands = this.#low.map((low, band) => {
      const below = low.run(rest);
      rest = this.#high[band].run(rest);
      return this.#phaseCompensation[band].run(below);
    });
    return [...bands, rest as Samples];
  }
}
