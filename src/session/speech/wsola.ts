/** Keeps rounding errors in silence from being normalized. */
const minPower = 1e-9;

export interface WsolaOptions {
  /** The window size in samples. */
  win?: number;
  /** The search range for a window around its nominal position, in samples. */
  tol?: number;
  onProgress?: (fraction: number) => void;
}

/**
 * Time-stretches audio along a time map without changing its pitch, by waveform-similarity overlap-add (WSOLA): each
 * window is moved to where it continues the previous one best. `map` returns the input position for an output frame.
 */
export function wsola(
  channels: readonly Float32Array[],
  length: number,
  map: (frame: number) => number,
  { win = 1024, tol = 256, onProgress }: WsolaOptions = {},
): Float32Array<ArrayBuffer>[] {
  const size = Math.max(16, 2 * Math.floor(win / 2));
  const hop = size / 2;
  // Overlapping windows add up to 1.
  const window = Float64Array.from(
    { length: size },
    (_, k) => 0.5 - 0.5 * Math.cos((2 * Math.PI * (k + 0.5)) / size),
  );
  const output = channels.map(() => new Float32Array(length));
  const findPosition = createWindowSearch(channels, size, tol);
  const frames = Math.ceil((length + hop) / hop);
  let position = 0;
  for (let frame = 0; frame < frames; frame++) {
    const start = (frame - 1) * hop;
    const nominal = Math.round(map(start + hop) - hop);
    position = frame === 0 ? nominal : findPosition(nominal, position + hop);
    channels.forEach((input, channel) => addWindow(window, input, position, output[channel], start));
    if (frame % 400 === 399) onProgress?.(frame / frames);
  }
  onProgress?.(1);
  return output;
}

/** Overlap-add: adds windowed samples from `position` on to the output from `start` on. */
function addWindow(
  window: Float64Array,
  input: Float32Array,
  position: number,
  target: Float32Array,
  start: number,
): void {
  const first = Math.max(0, -start, -position);
  const end = Math.min(window.length, target.length - start, input.length - position);
  for (let k = first; k < end; k++) target[start + k] += input[position + k] * window[k];
}

/**
 * Returns a function that finds the window with the highest normalized cross-correlation to the one at `continuation`,
 * within the tolerance around `nominal`.
 */
function createWindowSearch(
  channels: readonly Float32Array[],
  size: number,
  tolerance: number,
): (nominal: number, continuation: number) => number {
  // Windows are compared and moved in steps of this many samples.
  const step = Math.max(1, Math.round(size / 256));
  const count = Math.ceil(size / step);
  const lags = Math.floor((2 * tolerance) / step) + 1;
  const template = new Float64Array(count);
  const searched = new Float64Array(lags + count + 3);
  const correlations = new Float64Array(lags);
  const readDecimated = (start: number, target: Float64Array) => {
    target.fill(0);
    for (const samples of channels) addDecimated(step, samples, start, target);
  };
  return (nominal, continuation) => {
    readDecimated(continuation, template);
    readDecimated(nominal - tolerance, searched);
    correlate(template, searched, correlations);
    // Otherwise, the loudest audio in the search range would win.
    normalizeCorrelations(correlations, searched, count);
    // In silence, windows stay at their nominal positions.
    let best = Math.floor(tolerance / step);
    for (let lag = 0; lag < lags; lag++) if (correlations[lag] > correlations[best]) best = lag;
    return nominal - tolerance + best * step;
  };
}

/** Adds every `step`-th sample from `start` on, with silence beyond both ends. */
function addDecimated(step: number, samples: Float32Array, start: number, target: Float64Array): void {
  const first = Math.max(0, Math.ceil(-start / step));
  const end = Math.min(target.length, Math.ceil((samples.length - start) / step));
  for (let i = first, at = start + first * step; i < end; i++, at += step) target[i] += samples[at];
}

/**
 * Writes the cross-correlation of the template for each lag. Computes four lags at a time, so that each sample is read
 * only once for them. Lags beyond the end of the array are dropped.
 */
function correlate(template: Float64Array, searched: Float64Array, target: Float64Array): void {
  const { length } = template;
  for (let lag = 0; lag < target.length; lag += 4) {
    let [first, second, third, fourth] = [0, 0, 0, 0];
    let [a, b, c] = [searched[lag], searched[lag + 1], searched[lag + 2]];
    for (let k = 0, at = lag + 3; k < length; k++, at++) {
      const sample = template[k];
      const d = searched[at];
      first += sample * a;
      second += sample * b;
      third += sample * c;
      fourth += sample * d;
      a = b;
      b = c;
      c = d;
    }
    target[lag] = first;
    target[lag + 1] = second;
    target[lag + 2] = third;
    target[lag + 3] = fourth;
  }
}

/** Normalizes correlations by the level of the samples at each lag. */
function normalizeCorrelations(correlations: Float64Array, searched: Float64Array, count: number): void {
  let power = 0;
  for (let i = 0; i < count; i++) power += searched[i] ** 2;
  for (let lag = 0; lag < correlations.length; lag++) {
    correlations[lag] /= Math.sqrt(Math.max(power, minPower));
    power += searched[lag + count] ** 2 - searched[lag] ** 2;
  }
}
