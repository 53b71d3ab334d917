/** Keeps rounding errors in silence from counting. */
const quietest = 1e-9;

export interface WsolaOptions {
  /** Samples in a window. */
  win?: number;
  /** How far a window may be moved to fit the one before it, in samples. */
  tol?: number;
  onProgress?: (fraction: number) => void;
}

/**
 * Plays audio along a time map and keeps its pitch: waveform-similarity overlap-add. The windows come from where the
 * map leads, moved to where they best go on with what was just written. `map` gives the input sample for an output one.
 */
export function wsola(
  channels: readonly Float32Array[],
  length: number,
  map: (frame: number) => number,
  { win = 1024, tol = 256, onProgress }: WsolaOptions = {},
): Float32Array<ArrayBuffer>[] {
  const size = Math.max(16, 2 * Math.floor(win / 2));
  const hop = size / 2;
  // Neighbouring windows add up to 1.
  const window = Float64Array.from(
    { length: size },
    (_, k) => 0.5 - 0.5 * Math.cos((2 * Math.PI * (k + 0.5)) / size),
  );
  const output = channels.map(() => new Float32Array(length));
  const findPosition = makeSearch(channels, size, tol);
  const frames = Math.ceil((length + hop) / hop);
  let position = 0;
  for (let frame = 0; frame < frames; frame++) {
    const start = (frame - 1) * hop;
    const natural = Math.round(map(start + hop) - hop);
    position = frame === 0 ? natural : findPosition(natural, position + hop);
    channels.forEach((input, channel) => addWindow(window, input, position, output[channel], start));
    if (frame % 400 === 399) onProgress?.(frame / frames);
  }
  onProgress?.(1);
  return output;
}

/** Adds the samples from `position` on, under the window, to those from `start` on. */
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

/** Finds the window within the tolerance around `natural` that is most like the one at `wanted`. */
function makeSearch(
  channels: readonly Float32Array[],
  size: number,
  tolerance: number,
): (natural: number, wanted: number) => number {
  // Windows are compared, and moved, in steps of so many samples.
  const step = Math.max(1, Math.round(size / 256));
  const count = Math.ceil(size / step);
  const places = Math.floor((2 * tolerance) / step) + 1;
  const template = new Float64Array(count);
  const searched = new Float64Array(places + count + 3);
  const likeness = new Float64Array(places);
  const readEvery = (start: number, target: Float64Array) => {
    target.fill(0);
    for (const samples of channels) addEvery(step, samples, start, target);
  };
  return (natural, wanted) => {
    readEvery(wanted, template);
    readEvery(natural - tolerance, searched);
    correlate(template, searched, likeness);
    // Without that, windows would be drawn to whatever is loud beside them.
    divideByLevel(likeness, searched, count);
    // In silence, windows stay where the map leads.
    let best = Math.floor(tolerance / step);
    for (let place = 0; place < places; place++) if (likeness[place] > likeness[best]) best = place;
    return natural - tolerance + best * step;
  };
}

/** Adds every `step`-th sample from `start` on. Silence lies around them. */
function addEvery(step: number, samples: Float32Array, start: number, target: Float64Array): void {
  const first = Math.max(0, Math.ceil(-start / step));
  const end = Math.min(target.length, Math.ceil((samples.length - start) / step));
  for (let i = first, at = start + first * step; i < end; i++, at += step) target[i] += samples[at];
}

/**
 * Writes how much the template has in common with each place of what is searched. Four places are compared at a time, so
 * that each sample is read once for all of them; what would lie behind the last place is dropped.
 */
function correlate(template: Float64Array, searched: Float64Array, target: Float64Array): void {
  const { length } = template;
  for (let place = 0; place < target.length; place += 4) {
    let [first, second, third, fourth] = [0, 0, 0, 0];
    let [a, b, c] = [searched[place], searched[place + 1], searched[place + 2]];
    for (let k = 0, at = place + 3; k < length; k++, at++) {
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
    target[place] = first;
    target[place + 1] = second;
    target[place + 2] = third;
    target[place + 3] = fourth;
  }
}

/** Divides what was found at each place by the level of the samples there. */
function divideByLevel(likeness: Float64Array, searched: Float64Array, count: number): void {
  let power = 0;
  for (let i = 0; i < count; i++) power += searched[i] ** 2;
  for (let place = 0; place < likeness.length; place++) {
    likeness[place] /= Math.sqrt(Math.max(power, quietest));
    power += searched[place + count] ** 2 - searched[place] ** 2;
  }
}
