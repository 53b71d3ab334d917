/** Zero crossings of the filter on each side, in samples of the lower rate: some 60 dB of what would fold back. */
const crossings = 8;

/**
 * Thins a signal that comes in pieces out to a rate `factor` times lower. What the lower rate cannot hold is filtered
 * away first.
 */
export class Decimator {
  readonly #factor: number;
  readonly #filter: Float64Array;
  /** The input that later samples still need, from its first one on. */
  #kept: Float32Array;

  constructor(factor: number) {
    this.#factor = factor;
    this.#filter = makeLowpass(factor);
    this.#kept = new Float32Array((this.#filter.length - 1) / 2);
  }

  process(samples: Float32Array): Float32Array<ArrayBuffer> {
    const filter = this.#filter;
    const input = new Float32Array(this.#kept.length + samples.length);
    input.set(this.#kept);
    input.set(samples, this.#kept.length);
    const count = Math.max(0, Math.floor((input.length - filter.length) / this.#factor) + 1);
    const output = new Float32Array(count);
    for (let i = 0; i < count; i++) output[i] = filterAt(input, i * this.#factor, filter);
    this.#kept = input.slice(count * this.#factor);
    return output;
  }

  /** What is left when the input has ended. */
  finish(): Float32Array<ArrayBuffer> {
    return this.process(new Float32Array((this.#filter.length - 1) / 2));
  }
}

function filterAt(input: Float32Array, start: number, filter: Float64Array): number {
  const middle = (filter.length - 1) / 2;
  let sum = filter[middle] * input[start + middle];
  for (let k = 0, mirror = start + filter.length - 1; k < middle; k++, mirror--) {
    sum += filter[k] * (input[start + k] + input[mirror]);
  }
  return sum;
}

/** A sinc under a Hann window, with a gain of 1 at 0 Hz. */
function makeLowpass(factor: number): Float64Array {
  const reach = crossings * factor;
  const filter = Float64Array.from({ length: 2 * reach - 1 }, (_, i) => {
    const x = (i + 1 - reach) / factor;
    const sinc = x === 0 ? 1 : Math.sin(Math.PI * x) / (Math.PI * x);
    return sinc * (0.5 + 0.5 * Math.cos((Math.PI * x) / crossings));
  });
  const sum = filter.reduce((total, value) => total + value, 0);
  return filter.map((value) => value / sum);
}
