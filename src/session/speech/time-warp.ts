/** Pairs of matching frames of both sequences, in order. */
export type WarpPath = (readonly [a: number, b: number])[];

export interface WarpOptions {
  /** The largest distance of the path from the diagonal, in frames. */
  band?: number;
  /** The penalty for a step that advances only one sequence. */
  slope?: number;
  onProgress?: (fraction: number) => void;
}

/** The maximum number of values per frame. */
const frameSize = 13;

const diagonal = 0;
const onlyA = 1;
const onlyB = 2;

/**
 * Dynamic time warping of two feature sequences, within a band around the diagonal (Sakoe-Chiba). Takes a byte of
 * memory for each cell of the band.
 */
export function dtw(
  a: readonly ArrayLike<number>[],
  b: readonly ArrayLike<number>[],
  { band = Number.POSITIVE_INFINITY, slope = 0.1, onProgress }: WarpOptions = {},
): WarpPath {
  if (a.length === 0 || b.length === 0) return [];
  const radius = Math.max(2, Math.ceil(Math.min(band, Math.max(a.length, b.length))));
  const { starts, ends, width } = makeBand(a.length, b.length, radius);
  const steps = new Uint8Array(a.length * width);
  const rows = flatten(a);
  const columns = flatten(b);
  const distances = new Float64Array(b.length);
  let costs = new Float64Array(b.length).fill(Number.POSITIVE_INFINITY);
  let previousCosts = costs.slice();
  for (let i = 0; i < a.length; i++) {
    const start = starts[i];
    const end = ends[i] + 1;
    measureDistances(rows.subarray(i * frameSize, (i + 1) * frameSize), columns, start, end, distances);
    const row = steps.subarray(i * width);
    fillRow({ distances, previousCosts, costs, steps: row, start, end, slope, isFirst: i === 0 });
    if (i > 0) previousCosts.fill(Number.POSITIVE_INFINITY, starts[i - 1], ends[i - 1] + 1);
    [previousCosts, costs] = [costs, previousCosts];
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

/**
 * Writes the Euclidean distances of a frame from those of the second sequence, from `start` up to `end`. Unrolled for
 * frames of `frameSize` values, which stay in registers then: that takes a third of the time of a loop.
 */
function measureDistances(
  [f0, f1, f2, f3, f4, f5, f6, f7, f8, f9, f10, f11, f12]: Float64Array,
  columns: Float64Array,
  start: number,
  end: number,
  distances: Float64Array,
): void {
  for (let j = start, at = start * frameSize; j < end; j++, at += frameSize) {
    const d0 = f0 - columns[at];
    const d1 = f1 - columns[at + 1];
    const d2 = f2 - columns[at + 2];
    const d3 = f3 - columns[at + 3];
    const d4 = f4 - columns[at + 4];
    const d5 = f5 - columns[at + 5];
    const d6 = f6 - columns[at + 6];
    const d7 = f7 - columns[at + 7];
    const d8 = f8 - columns[at + 8];
    const d9 = f9 - columns[at + 9];
    const d10 = f10 - columns[at + 10];
    const d11 = f11 - columns[at + 11];
    const d12 = f12 - columns[at + 12];
    const low = d0 * d0 + d1 * d1 + d2 * d2 + d3 * d3;
    const middle = d4 * d4 + d5 * d5 + d6 * d6 + d7 * d7;
    const high = d8 * d8 + d9 * d9 + d10 * d10 + d11 * d11 + d12 * d12;
    distances[j] = Math.sqrt(low + middle + high);
  }
}

interface WarpRow {
  readonly distances: Float64Array;
  /** The cost of the best path to each cell, in the previous row and in this one. */
  readonly previousCosts: Float64Array;
  readonly costs: Float64Array;
  /** The last step of that path. The first value belongs to the cell at `start`. */
  readonly steps: Uint8Array;
  readonly start: number;
  readonly end: number;
  readonly slope: number;
  readonly isFirst: boolean;
}

function fillRow({ distances, previousCosts, costs, steps, start, end, slope, isFirst }: WarpRow): void {
  let left = Number.POSITIVE_INFINITY;
  let aboveLeft = isFirst ? 0 : (previousCosts[start - 1] ?? Number.POSITIVE_INFINITY);
  for (let j = start; j < end; j++) {
    const above = previousCosts[j];
    let lowest = aboveLeft;
    let step = diagonal;
    if (above + slope < lowest) {
      lowest = above + slope;
      step = onlyA;
    }
    if (left + slope < lowest) {
      lowest = left + slope;
      step = onlyB;
    }
    steps[j - start] = step;
    aboveLeft = above;
    costs[j] = left = lowest + distances[j];
  }
}

/** The first and last column of each row, and the width of the widest one. Successive rows always overlap. */
function makeBand(a: number, b: number, radius: number) {
  const starts = new Int32Array(a);
  const ends = new Int32Array(a);
  let width = 0;
  for (let i = 0; i < a; i++) {
    const center = a > 1 ? (i * (b - 1)) / (a - 1) : 0;
    starts[i] = Math.max(0, Math.floor(center - radius));
    ends[i] = Math.min(b - 1, Math.ceil(center + radius));
    if (i > 0) starts[i] = Math.min(starts[i], ends[i - 1]);
    width = Math.max(width, ends[i] - starts[i] + 1);
  }
  return { starts, ends, width };
}

/** All frames in one array, each padded with zeros to `frameSize` values. */
function flatten(frames: readonly ArrayLike<number>[]): Float64Array {
  const values = new Float64Array(frames.length * frameSize);
  frames.forEach((frame, i) => values.set(frame, i * frameSize));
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

/** Converts a path to a monotonic map from frames of the first sequence to positions in the second. */
export function pathToMap(path: WarpPath, length: number, smooth = 1): Float64Array {
  const map = new Float64Array(length);
  const partners = new Uint32Array(length);
  for (const [a, b] of path) {
    map[a] += b;
    partners[a]++;
  }
  for (let i = 0; i < length; i++) map[i] = partners[i] > 0 ? map[i] / partners[i] : (map[i - 1] ?? 0);
  const smoothed = smooth > 1 && length > 2 ? movingAverage(map, Math.floor(smooth / 2)) : map;
  for (let i = 1; i < length; i++) smoothed[i] = Math.max(smoothed[i], smoothed[i - 1]);
  return smoothed;
}

/** A moving average that keeps the first and the last value. */
function movingAverage(values: Float64Array, radius: number): Float64Array {
  return values.map((value, i) => {
    if (i === 0 || i === values.length - 1) return value;
    const around = values.subarray(Math.max(0, i - radius), i + radius + 1);
    return around.reduce((sum, other) => sum + other, 0) / around.length;
  });
}

/** Reads a map by linear interpolation. Beyond its end, it continues with a slope of 1. */
export function mapAt(map: Float64Array, x: number): number {
  if (x <= 0) return map[0];
  const last = map.length - 1;
  if (x >= last) return map[last] + x - last;
  const i = Math.floor(x);
  return map[i] + (x - i) * (map[i + 1] - map[i]);
}
