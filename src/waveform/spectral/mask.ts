import { clamp } from '../../core/numbers';
import {
  type SpectralSelection,
  type SpectralShape,
  shapeBounds,
  shapeIntervalsWithin,
  spectralSelectionBounds,
} from './shapes';

/** How a spectral edit cuts audio into columns: windows of `n` samples, one every `hop`. */
export interface MaskPlan {
  /** The document frame of the first sample. It may lie before the document. */
  start: number;
  /** Samples that the columns cover. */
  length: number;
  cols: number;
  /** The middle of the first column, counted from `start`. */
  first: number;
  n: number;
  hop: number;
  /** Samples before and behind the selection: two windows, and enough for healing to continue the sound around it. */
  margin: number;
}

export interface MaskOptions {
  /** The document frame in the middle of the first column. */
  first: number;
  cols: number;
  hop: number;
  n: number;
  rate: number;
  /** How far the edges fade, in bins and columns. */
  growBins?: number;
  growCols?: number;
}

/** The length of windows in seconds: the usual one, and the longest one for narrow selections. */
const defaultWindowSeconds = 0.05;
const maxWindowSeconds = 0.2;

/** The columns that an edit of the selection needs, with a margin on both sides. */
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
 * Returns the window length in samples. A short selection gets shorter windows, which smear less into the time around
 * it, and a narrow one longer windows, which smear less into the frequencies beside it. Shapes that differ in this get
 * the usual ones.
 */
function windowSize({ shapes }: SpectralSelection, rate: number): number {
  const defaultSize = defaultWindowSize(rate);
  const maxSize = nearestPowerOfTwo(maxWindowSeconds * rate);
  const boxes = shapes.flatMap((shape) => shapeBounds(shape) ?? []);
  let n = defaultSize;
  /** Compares the size of each shape, in windows and in bins. */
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
 * How strongly an edit acts on each bin of each column, from 0 to 1, column after column. What a shape reaches between
 * two columns counts for the nearer one, so that the finest stroke acts. It can be written to an array of zeros.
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

/** Gives each cell the largest weight around it. */
export function dilateMask(mask: Float32Array, bins: number, growBins: number, growCols: number): void {
  filterMask(mask, bins, growBins, growCols, (cells, others) => {
    for (let i = 0; i < cells.length; i++) if (others[i] > cells[i]) cells[i] = others[i];
  });
}

/** Gives each cell the mean of those around it. There are zeros before the first column and after the last. */
export function blurMask(mask: Float32Array, bins: number, growBins: number, growCols: number): void {
  filterMask(mask, bins, growBins, growCols, (cells, others) => {
    for (let i = 0; i < cells.length; i++) cells[i] += others[i];
  });
  const share = 1 / ((2 * growBins + 1) * (2 * growCols + 1));
  for (let i = 0; i < mask.length; i++) mask[i] *= share;
}

/**
 * Merges into each cell its neighbours within its column, then those of the same bin in the columns beside it. It
 * remembers only a few columns as they were: fresh memory for a whole mask takes longer than the work.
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
    // The outermost bins go on beyond the ends: a selection of the full height takes them whole.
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
