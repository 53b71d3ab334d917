import { designShaping, shapingOrder } from './noise-shaping';

/** The treatment of rounding errors when samples are converted to integers. */
export type Dither = 'none' | 'triangular' | 'shaped';

export const ditherChoices: readonly { readonly id: Dither; readonly label: string }[] = [
  { id: 'none', label: 'No Dither' },
  { id: 'triangular', label: 'Triangular' },
  { id: 'shaped', label: 'Triangular, Noise Shaped' },
];

/** Samples that are closer than this to an integer count as exact. */
const exactTolerance = 1e-7;

/** Larger errors, in steps, come from clipping and not from rounding, and are discarded. */
const maxError = 4;

/**
 * Converts floats to integers of a bit depth. Has to get the blocks of a file in order: the state of dither and noise
 * shaping continues from one call to the next.
 */
export class Quantizer {
  readonly bits: number;
  /** The number of steps from silence to full scale. */
  readonly scale: number;
  readonly max: number;
  readonly min: number;
  readonly dither: Dither;
  /** The coefficients of error feedback, the latest error first. */
  readonly #coefficients: readonly number[];
  /** The last errors of each channel. */
  readonly #errors: Float64Array;
  #seed: number;

  constructor(
    bits: number,
    channels: number,
    dither: Dither = 'triangular',
    { rate = 48000, seed = 0x9e3779b9 } = {},
  ) {
    this.bits = bits;
    this.scale = 2 ** (bits - 1);
    this.max = this.scale - 1;
    this.min = -this.scale;
    // From 24 bits on, dither is far below the noise of any converter, and shaping it gains nothing.
    this.dither = dither === 'shaped' && bits >= 24 ? 'triangular' : dither;
    this.#coefficients = this.dither === 'shaped' ? designShaping(rate) : new Array(shapingOrder).fill(0);
    this.#errors = new Float64Array(shapingOrder * channels);
    this.#seed = seed >>> 0 || 1;
  }

  /** Writes `count` samples of one channel to `output` at `offset`, `offset + stride` and so on. */
  convert(
    channel: number,
    input: Float32Array,
    count: number,
    output: Int32Array,
    offset = 0,
    stride = 1,
  ): void {
    const { scale, min, max } = this;
    const dithered = this.dither !== 'none';
    const shaped = this.dither === 'shaped';
    const errors = this.#errors.subarray(shapingOrder * channel, shapingOrder * (channel + 1));
    let [first, second, third, fourth, fifth] = errors;
    const [a, b, c, d, e] = this.#coefficients;
    let seed = this.#seed;
    for (let i = 0, at = offset; i < count; i++, at += stride) {
      const value = input[i] * scale || 0;
      // Equals `Math.round`, but is four times as fast.
      let rounded = Math.floor(value + 0.5);
      // Samples that already have this bit depth stay unchanged, and reset the errors. Of finer samples, one in a few
      // hundred is an integer by chance: resetting the errors there would defeat the noise shaping.
      if (
        isNearInteger(value) &&
        (first === 0 || i + 1 === count || isNearInteger(input[i + 1] * scale || 0))
      ) {
        first = second = third = fourth = fifth = 0;
      } else if (dithered) {
        // The difference of two uniform random numbers (xorshift) has a triangular distribution (TPDF).
        seed ^= seed << 13;
        seed ^= seed >>> 17;
        seed ^= seed << 5;
        const random = seed >>> 0;
        seed ^= seed << 13;
        seed ^= seed >>> 17;
        seed ^= seed << 5;
        const noise = (random - (seed >>> 0)) / 2 ** 32;
        if (!shaped) {
          rounded = Math.floor(value + noise + 0.5);
        } else {
          const target = value + a * first + b * second + c * third + d * fourth + e * fifth;
          rounded = Math.floor(target + noise + 0.5);
          fifth = fourth;
          fourth = third;
          third = second;
          second = first;
          // Negated, so that the NaN of an infinite sample is discarded, too.
          first = !(Math.abs(rounded - target) <= maxError) ? 0 : rounded - target;
        }
      }
      output[at] = Math.min(max, Math.max(min, rounded));
    }
    errors.set([first, second, third, fourth, fifth]);
    this.#seed = seed;
  }
}

function isNearInteger(value: number): boolean {
  return Math.abs(value - Math.floor(value + 0.5)) < exactTolerance;
}
