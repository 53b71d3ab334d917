import { dbToGain } from '../../core/decibels';

/**
 * Second-order filter sections by the formulas of R. Bristow-Johnson's cookbook. Rates and frequencies are in
 * Hz, gains in dB.
 */

/** H(z) = (b0 + b1 z^-1 + b2 z^-2) / (1 + a1 z^-1 + a2 z^-2). A filter is a list of them, one after the other. */
export interface BiquadCoefficients {
  readonly b0: number;
  readonly b1: number;
  readonly b2: number;
  readonly a1: number;
  readonly a2: number;
}

/** The angle that a section is designed at, as its cosine, and half its bandwidth there. */
export interface Corner {
  readonly cos: number;
  readonly alpha: number;
}

export function cornerAt(rate: number, frequency: number, q: number): Corner {
  const angle = (2 * Math.PI * frequency) / rate;
  return { cos: Math.cos(angle), alpha: Math.sin(angle) / (2 * q) };
}

/** Sections by their corner; a gain is given as a factor on the amplitude. */
export const shapes = {
  lowpass: ({ cos, alpha }: Corner) =>
    section((1 - cos) / 2, 1 - cos, (1 - cos) / 2, 1 + alpha, -2 * cos, 1 - alpha),
  highpass: ({ cos, alpha }: Corner) =>
    section((1 + cos) / 2, -(1 + cos), (1 + cos) / 2, 1 + alpha, -2 * cos, 1 - alpha),
  /** A bell whose zeros and poles lie `zeros` and `poles` times as far from the circle as alpha says. */
  bell: ({ cos, alpha }: Corner, zeros: number, poles: number) =>
    section(1 + alpha * zeros, -2 * cos, 1 - alpha * zeros, 1 + alpha * poles, -2 * cos, 1 - alpha * poles),
  peak: (corner: Corner, gain: number) => shapes.bell(corner, Math.sqrt(gain), 1 / Math.sqrt(gain)),
  lowShelf: ({ cos, alpha }: Corner, gain: number) => {
    const a = Math.sqrt(gain);
    const beta = 2 * Math.sqrt(a) * alpha;
    return section(
      a * (a + 1 - (a - 1) * cos + beta),
      2 * a * (a - 1 - (a + 1) * cos),
      a * (a + 1 - (a - 1) * cos - beta),
      a + 1 + (a - 1) * cos + beta,
      -2 * (a - 1 + (a + 1) * cos),
      a + 1 + (a - 1) * cos - beta,
    );
  },
  highShelf: ({ cos, alpha }: Corner, gain: number) => {
    const a = Math.sqrt(gain);
    const beta = 2 * Math.sqrt(a) * alpha;
    return section(
      a * (a + 1 + (a - 1) * cos + beta),
      -2 * a * (a - 1 + (a + 1) * cos),
      a * (a + 1 + (a - 1) * cos - beta),
      a + 1 - (a - 1) * cos + beta,
      2 * (a - 1 - (a + 1) * cos),
      a + 1 - (a - 1) * cos - beta,
    );
  },
};

export function section(
  b0: number,
  b1: number,
  b2: number,
  a0: number,
  a1: number,
  a2: number,
): BiquadCoefficients {
  return { b0: b0 / a0, b1: b1 / a0, b2: b2 / a0, a1: a1 / a0, a2: a2 / a0 };
}

export function lowpassBiquad(rate: number, frequency: number, q: number): BiquadCoefficients {
  return shapes.lowpass(clampedCornerAt(rate, frequency, q));
}

export function highpassBiquad(rate: number, frequency: number, q: number): BiquadCoefficients {
  return shapes.highpass(clampedCornerAt(rate, frequency, q));
}

/** A bell as wide for a large gain as for a small one. */
export function peakBiquad(rate: number, frequency: number, q: number, gain: number): BiquadCoefficients {
  return shapes.peak(clampedCornerAt(rate, frequency, q), dbToGain(gain));
}

/** A bell that narrows as its gain grows. A cut undoes the boost of the same size. */
export function proportionalPeakBiquad(
  rate: number,
  frequency: number,
  q: number,
  gain: number,
): BiquadCoefficients {
  const corner = clampedCornerAt(rate, frequency, q);
  const size = dbToGain(Math.abs(gain));
  return gain >= 0 ? shapes.bell(corner, size, 1) : shapes.bell(corner, 1, size);
}

/** A dip as deep as `gain` says, which keeps its width; it never boosts. */
export function notchCutBiquad(rate: number, frequency: number, q: number, gain: number): BiquadCoefficients {
  return shapes.bell(clampedCornerAt(rate, frequency, q), dbToGain(Math.min(gain, 0)), 1);
}

export function lowShelfBiquad(rate: number, frequency: number, q: number, gain: number): BiquadCoefficients {
  return shapes.lowShelf(clampedCornerAt(rate, frequency, q), dbToGain(gain));
}

export function highShelfBiquad(
  rate: number,
  frequency: number,
  q: number,
  gain: number,
): BiquadCoefficients {
  return shapes.highShelf(clampedCornerAt(rate, frequency, q), dbToGain(gain));
}

/** 6 dB an octave. */
export function onePoleLowpass(rate: number, frequency: number): BiquadCoefficients {
  const warped = Math.tan((Math.PI * clampFrequency(rate, frequency)) / rate);
  return section(warped, warped, 0, 1 + warped, warped - 1, 0);
}

export function onePoleHighpass(rate: number, frequency: number): BiquadCoefficients {
  const warped = Math.tan((Math.PI * clampFrequency(rate, frequency)) / rate);
  return section(1, -1, 0, 1 + warped, warped - 1, 0);
}

/** A high-pass or low-pass that falls by 6 dB an octave for each of its orders, 1 to 8. */
export function butterworthCascade(
  rate: number,
  frequency: number,
  order: number,
  high: boolean,
): BiquadCoefficients[] {
  const n = clampOrder(order);
  const pass = high ? highpassBiquad : lowpassBiquad;
  const sections = Array.from({ length: Math.floor(n / 2) }, (_, k) => {
    const angle = n % 2 ? (Math.PI * (k + 1)) / n : (Math.PI * (2 * k + 1)) / (2 * n);
    return pass(rate, frequency, 1 / (2 * Math.cos(angle)));
  });
  if (n % 2) sections.push((high ? onePoleHighpass : onePoleLowpass)(rate, frequency));
  return sections;
}

export function clampOrder(order: number): number {
  return Math.max(1, Math.min(8, Math.round(order)));
}

function clampedCornerAt(rate: number, frequency: number, q: number): Corner {
  return cornerAt(rate, clampFrequency(rate, frequency), Math.max(q, 0.01));
}

function clampFrequency(rate: number, frequency: number): number {
  return Math.min(0.4999 * rate, Math.max(1, frequency));
}
