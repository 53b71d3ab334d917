/** Zero crossings of the filter on each side, in samples of the lower rate. They attenuate aliasing by some 60 dB. */
const zeroCrossings = 8;

/** A streaming decimator: lowers the sample rate by `factor`, with an anti-aliasing filter. */
export class Decimator {
  readonly #factor: number;
  readonly #filter: Float64Array;
  /** The end of the input, which the next output samples need. */
  #pending: Float32Array;

  constructor(factor: number) {
    this.#factor = factor;
    this.#filter = makeLowpass(factor);
    this.#pending = new Float32Array((this.#filter.length - 1) / 2);
  }

  process(samples: Float32Array): Float32Array<ArrayBuffer> {
    const filter = this.#filter;
    const input = new Float32Array(this.#pending.length + samples.length);
    input.set(this.#pending);
    input.set(samples, this.#pending.length);
    const count = Math.max(0, Math.floor((input.length - filter.length) / this.#factor) + 1);
    const output = new Float32Array(count);
    for (let i = 0; i < count; i++) output[i] = filterAt(input, i * this.#factor, filter);
    this.#pending = input.slice(count * this.#factor);
    return output;
  }

  /** Returns the last samples after the end of the input. */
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

/** A windowed-sinc low-pass with a Hann window and a gain of 1 at 0 Hz. */
function makeLowpass(factor: number): Float64Array {
  const halfLength = zeroCrossings * factor;
  const filter = Float64Array.from({ length: 2 * halfLength - 1 }, (_, i) => {
    const x = (i + 1 - halfLength) / factor;
    const sinc = x === 0 ? 1 : Math.sin(Math.PI * x) / (Math.PI * x);
    return sinc * (0.5 + 0.5 * Math.cos((Math.PI * x) / zeroCrossings));
  });
  const sum = filter.reduce((total, value) => total + value, 0);
  return filter.map((value) => value / sum);
}
