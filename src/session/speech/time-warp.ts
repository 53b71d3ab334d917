/** Pairs of a frame of the first sequence and the frame of the second that belongs to it, in order. */
export type WarpPath = (readonly [a: number, b: number])[];

export interface WarpOptions {
  /** How many frames the path may stray from the diagonal. */
  band?: number;
  /** What each step costs in which one of the sequences stands still. */
  slope?: number;
  onProgress?: (fraction: number) => void;
}

const diagonal = 0;
const onlyA = 1;
const onlyB = 2;

/**
 * The best way to walk through two sequences of features side by side: dynamic time warping within a band around the
 * diagonal. It keeps a byte for each cell of the band.
 */
export function dtw(
  a: readonly ArrayLike<number>[],
  b: readonly ArrayLike<number>[],
  { band = Number.POSITIVE_INFINITY, slope = 0.1, onProgress }: WarpOptions = {},
): WarpPath {
  if (a.length === 0 || b.length === 0) return [];
  const reach = Math.max(2, Math.ceil(Math.min(band, Math.max(a.length, b.length))));
  const { starts, ends, width } = makeBand(a.length, b.length, reach);
  const steps = new Uint8Array(a.length * width);
  const stride = 4 * Math.ceil(a[0].length / 4);
  const rows = flatten(a, stride);
  const columns = flatten(b, stride);
  const distances = new Float64Array(b.length);
  let costs = new Float64Array(b.length).fill(Number.POSITIVE_INFINITY);
  let before = costs.slice();
  for (let i = 0; i < a.length; i++) {
    const start = starts[i];
    const end = ends[i] + 1;
    measureDistances(rows.subarray(i * stride, (i + 1) * stride), columns, start, end, distances);
    const row = steps.subarray(i * width);
    addRow({ distances, before, costs, steps: row, start, end, slope, isFirst: i === 0 });
    if (i > 0) before.fill(Number.POSITIVE_INFINITY, starts[i - 1], ends[i - 1] + 1);
    [before, costs] = [costs, before];
    if (i % 500 === 499) onProgress?.(i / a.length);
  }
  if (ends[a.length - 1] < b.length - 1) {
    throw new Error('The alignment band is too narrow for these clips.');
  }
  onProgress?.(1);
  return tracePath(a.length, b.length, (i, j) => {
    if (i < 0 || j < starts[i] || j > ends[i]) throw new Error('The alignment path left its band.');
    return steps[i * width + j - starts[i]];
  });
}

/** Writes how far a frame is from each of the second sequence's frames from `start` up to `end`. */
function measureDistances(
  frame: Float64Array,
  columns: Float64Array,
  start: number,
  end: number,
  distances: Float64Array,
): void {
  for (let j = start, at = start * frame.length; j < end; j++) {
    let squares = 0;
    for (let k = 0; k < frame.length; k += 4, at += 4) {
      const d0 = frame[k] - columns[at];
      const d1 = frame[k + 1] - columns[at + 1];
      const d2 = frame[k + 2] - columns[at + 2];
      const d3 = frame[k + 3] - columns[at + 3];
      squares += d0 * d0 + d1 * d1 + d2 * d2 + d3 * d3;
    }
    distances[j] = Math.sqrt(squares);
  }
}

interface WarpRow {
  readonly distances: Float64Array;
  /** What the best way to each cell costs, in the row above and in this one. */
  readonly before: Float64Array;
  readonly costs: Float64Array;
  /** From which side that way comes, from the cell at `start` on. */
  readonly steps: Uint8Array;
  readonly start: number;
  readonly end: number;
  readonly slope: number;
  readonly isFirst: boolean;
}

function addRow({ distances, before, costs, steps, start, end, slope, isFirst }: WarpRow): void {
  let left = Number.POSITIVE_INFINITY;
  let aboveLeft = isFirst ? 0 : (before[start - 1] ?? Number.POSITIVE_INFINITY);
  for (let j = start; j < end; j++) {
    const above = before[j];
    let least = aboveLeft;
    let step = diagonal;
    if (above + slope < least) {
      least = above + slope;
      step = onlyA;
    }
    if (left + slope < least) {
      least = left + slope;
      step = onlyB;
    }
    steps[j - start] = step;
    aboveLeft = above;
    costs[j] = left = least + distances[j];
  }
}

/** The first and the last column of each row, and the width of the widest. Rows always touch. */
function makeBand(a: number, b: number, reach: number) {
  const starts = new Int32Array(a);
  const ends = new Int32Array(a);
  let width = 0;
  for (let i = 0; i < a; i++) {
    const centre = a > 1 ? (i * (b - 1)) / (a - 1) : 0;
    starts[i] = Math.max(0, Math.floor(centre - reach));
    ends[i] = Math.min(b - 1, Math.ceil(centre + reach));
    if (i > 0) starts[i] = Math.min(starts[i], ends[i - 1]);
    width = Math.max(width, ends[i] - starts[i] + 1);
  }
  return { starts, ends, width };
}

/** All frames in one array, each `stride` long, with zeros at its end. */
function flatten(frames: readonly ArrayLike<number>[], stride: number): Float64Array {
  const values = new Float64Array(frames.length * stride);
  frames.forEach((frame, i) => values.set(frame, i * stride));
  return values;
}

function tracePath(a: number, b: number, stepAt: (i: number, j: number) => number): WarpPath {
  const path: WarpPath = [[a - 1, b - 1]];
  for (let i = a - 1, j = b - 1; i > 0 || j > 0; ) {
    const step = stepAt(i, j);
    if (step !== onlyB) i--;
    if (step !== onlyA) j--;
    path.push([i, j]);
  }
  return path.reverse();
}

/** For each of the `length` frames of the first sequence the place in the second. It never goes back. */
export function pathToMap(path: WarpPath, length: number, smooth = 1): Float64Array {
  const map = new Float64Array(length);
  const partners = new Uint32Array(length);
  for (const [a, b] of path) {
    map[a] += b;
    partners[a]++;
  }
  for (let i = 0; i < length; i++) map[i] = partners[i] > 0 ? map[i] / partners[i] : (map[i - 1] ?? 0);
  const smoothed = smooth > 1 && length > 2 ? smoothInside(map, Math.floor(smooth / 2)) : map;
  for (let i = 1; i < length; i++) smoothed[i] = Math.max(smoothed[i], smoothed[i - 1]);
  return smoothed;
}

/** The mean of each value and its neighbours. Both ends stay. */
function smoothInside(values: Float64Array, reach: number): Float64Array {
  return values.map((value, i) => {
    if (i === 0 || i === values.length - 1) return value;
    const around = values.subarray(Math.max(0, i - reach), i + reach + 1);
    return around.reduce((sum, other) => sum + other, 0) / around.length;
  });
}

/** The map at any place, also between frames and beyond the last one. */
export function mapAt(map: Float64Array, x: number): number {
  if (x <= 0) return map[0];
  const last = map.length - 1;
  if (x >= last) return map[last] + x - last;
  const i = Math.floor(x);
  return map[i] + (x - i) * (map[i + 1] - map[i]);
}
