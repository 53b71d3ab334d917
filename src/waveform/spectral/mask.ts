import { clamp } from '../../core/numbers';
import {
  type SpectralSelection,
  type SpectralShape,
  shapeBounds,
  shapeIntervalsWithin,
  spectralSelectionBounds,
} from './shapes';

/** The columns of a spectral edit: overlapping windows of `n` samples, one every `hop`. */
export interface MaskPlan {
  /** The document frame of the first sample. It may lie before the document. */
  start: number;
  /** In samples, over all columns. */
  length: number;
  cols: number;
  /** The centre of the first column, relative to `start`. */
  first: number;
  n: number;
  hop: number;
  /** Samples before and after the selection: two windows, and at least the context that healing needs. */
  margin: number;
}

export interface MaskOptions {
  /** The document frame at the centre of the first column. */
  first: number;
  cols: number;
  hop: number;
  n: number;
  rate: number;
  /** The width of the soft edges, in bins and in columns. */
  growBins?: number;
  growCols?: number;
}

/** Window lengths: the default, and the maximum for narrow selections. */
const defaultWindowSeconds = 0.05;
const maxWindowSeconds = 0.2;

/** Plans the columns for an edit of the selection, with a margin on both sides. Null: nothing is selected. */
export function spectralMaskPlan(selection: SpectralSelection | null, rate: number): MaskPlan | null {
  const bounds = spectralSelectionBounds(selection);
  if (!selection || !bounds) return null;
  const n = windowSize(selection, rate);
  const hop = n / 4;
  const margin = Math.max(2 * n, defaultWindowSize(rate));
  const start = Math.floor(bounds.t0) - margin;
  const end = Math.ceil(bounds.t1) + margin;
  const cols = Math.floor((end - start - n) / hop) + 1;
  return { start, length: (cols - 1) * hop + n, cols, first: n / 2, n, hop, margin };
}

/**
 * Returns the window length in samples. Short selections get shorter windows, which smear less in time, and narrow ones
 * longer windows, which smear less in frequency. If the shapes differ in this, they get the default.
 */
function windowSize({ shapes }: SpectralSelection, rate: number): number {
  const defaultSize = defaultWindowSize(rate);
  const maxSize = nearestPowerOfTwo(maxWindowSeconds * rate);
  const boxes = shapes.flatMap((shape) => shapeBounds(shape) ?? []);
  let n = defaultSize;
  /** Whether a condition holds for all shapes. It gets their size in windows and in bins. */
  const allShapes = (fits: (windows: number, bins: number) => boolean) =>
    boxes.every(({ t0, t1, f0, f1 }) => fits((t1 - t0) / n, ((f1 - f0) * n) / rate));
  while (n < maxSize && allShapes((windows, bins) => bins < 16 && windows > Math.max(3, bins))) n *= 2;
  while (n > defaultSize / 4 && allShapes((windows, bins) => bins >= 32 && windows < 2)) n /= 2;
  return n;
}

function defaultWindowSize(rate: number): number {
  return clamp(nearestPowerOfTwo(defaultWindowSeconds * rate), 256, 4096);
}

function nearestPowerOfTwo(value: number): number {
  return 2 ** Math.round(Math.log2(value));
}

/**
 * Rasterizes the shapes to a time-frequency mask: the weight of each bin, from 0 to 1, column by column. Each column
 * covers the time until halfway to its neighbours, so that even the narrowest stroke is included. `mask` can be an
 * existing array of zeros.
 */
export function rasterizeSpectralSelection(
  { shapes }: { readonly shapes: readonly SpectralShape[] },
  { first, cols, hop, n, rate, growBins = 2, growCols = 1 }: MaskOptions,
  mask = new Float32Array(cols * (n / 2 + 1)),
): Float32Array<ArrayBuffer> {
  const bins = n / 2 + 1;
  const binWidth = rate / n;
  for (let column = 0; column < cols; column++) {
    const middle = first + column * hop;
    for (const shape of shapes) {
      for (const [low, high, weight] of shapeIntervalsWithin(shape, middle - hop / 2, middle + hop / 2)) {
        const top = Math.min(bins - 1, Math.round(high / binWidth));
        for (let bin = Math.max(0, Math.round(low / binWidth)); bin <= top; bin++) {
          const cell = column * bins + bin;
          if (mask[cell] < weight) mask[cell] = weight;
        }
      }
    }
  }
  if (growBins > 0 || growCols > 0) {
    dilateMask(mask, bins, growBins, growCols);
    blurMask(mask, bins, growBins, growCols);
  }
  return mask;
}

/** Dilates the mask: each cell gets the maximum of its neighbourhood. */
export function dilateMask(mask: Float32Array, bins: number, growBins: number, growCols: number): void {
  filterMask(mask, bins, growBins, growCols, (cells, others) => {
    for (let i = 0; i < cells.length; i++) if (others[i] > cells[i]) cells[i] = others[i];
  });
}

/** Applies a box blur. Beyond the first and the last column, the weights are 0. */
export function blurMask(mask: Float32Array, bins: number, growBins: number, growCols: number): void {
  filterMask(mask, bins, growBins, growCols, (cells, others) => {
    for (let i = 0; i < cells.length; i++) cells[i] += others[i];
  });
  const share = 1 / ((2 * growBins + 1) * (2 * growCols + 1));
  for (let i = 0; i < mask.length; i++) mask[i] *= share;
}

/**
 * Applies a separable filter in place: merges each cell with its neighbours in the column, then with those in the same
 * bin of the adjacent columns. Only a few columns are copied, since allocating a second mask takes longer than the
 * filter.
 */
function filterMask(
  mask: Float32Array,
  bins: number,
  growBins: number,
  growCols: number,
  merge: (cells: Float32Array, others: Float32Array) => void,
): void {
  const columnAt = (start: number) => mask.subarray(start, start + bins);
  const padded = new Float32Array(bins + 2 * growBins);
  for (let start = 0; start < mask.length; start += bins) {
    const cells = columnAt(start);
    // The outermost bins are repeated beyond the ends, so that selections of the full height have no soft edge there.
    padded.fill(cells[0], 0, growBins).fill(cells[bins - 1], growBins + bins);
    padded.set(cells, growBins);
    for (let shift = 0; shift <= 2 * growBins; shift++) {
      if (shift !== growBins) merge(cells, padded.subarray(shift, shift + bins));
    }
  }
  const previousColumns = Array.from({ length: growCols + 1 }, () => new Float32Array(bins));
  for (let start = 0; start < mask.length; start += bins) {
    const cells = columnAt(start);
    const original = previousColumns.shift()!;
    original.set(cells);
    for (const column of previousColumns) merge(cells, column);
    previousColumns.push(original);
    const last = Math.min(start + growCols * bins, mask.length - bins);
    for (let next = start + bins; next <= last; next += bins) merge(cells, columnAt(next));
  }
}
