import {
  type SpectralSelection,
  type SpectralShape,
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

/** The columns that an edit of the selection needs, two windows before and after it included. */
export function spectralMaskPlan(selection: SpectralSelection | null, rate: number): MaskPlan | null {
  const bounds = spectralSelectionBounds(selection);
  if (!bounds) return null;
  const n = rate > 64_000 ? 4096 : 2048;
  const hop = n / 4;
  const start = Math.floor(bounds.t0) - 2 * n;
  const end = Math.ceil(bounds.t1) + 2 * n;
  const cols = Math.floor((end - start - n) / hop) + 1;
  return { start, length: (cols - 1) * hop + n, cols, first: n / 2, n, hop };
}

/**
 * How strongly an edit acts on each bin of each column, from 0 to 1, column after column. What a shape reaches between
 * two columns counts for the nearer one, so that the finest stroke acts.
 */
export function rasterizeSpectralSelection(
  { shapes }: { readonly shapes: readonly SpectralShape[] },
  { first, cols, hop, n, rate, growBins = 2, growCols = 1 }: MaskOptions,
): Float32Array<ArrayBuffer> {
  const bins = n / 2 + 1;
  const binWidth = rate / n;
  const mask = new Float32Array(cols * bins);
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
  if (growBins === 0 && growCols === 0) return mask;
  return blurMask(dilateMask(mask, bins, growBins, growCols), bins, growBins, growCols);
}

/** Gives each cell the largest weight around it. */
export function dilateMask(mask: Float32Array, bins: number, growBins: number, growCols: number) {
  return mergeNeighbours(mask, bins, growBins, growCols, (cells, others) => {
    for (let i = 0; i < cells.length; i++) if (others[i] > cells[i]) cells[i] = others[i];
  });
}

/** Gives each cell the mean of those around it. There are zeros beyond the edges. */
export function blurMask(mask: Float32Array, bins: number, growBins: number, growCols: number) {
  const sums = mergeNeighbours(mask, bins, growBins, growCols, (cells, others) => {
    for (let i = 0; i < cells.length; i++) cells[i] += others[i];
  });
  const share = 1 / ((2 * growBins + 1) * (2 * growCols + 1));
  for (let i = 0; i < sums.length; i++) sums[i] *= share;
  return sums;
}

/** Merges into each cell its neighbours within its column, then those of the same bin in the columns beside it. */
function mergeNeighbours(
  mask: Float32Array,
  bins: number,
  growBins: number,
  growCols: number,
  merge: (cells: Float32Array, others: Float32Array) => void,
): Float32Array<ArrayBuffer> {
  const { length } = mask;
  const upright = new Float32Array(mask);
  for (let start = 0; start < length; start += bins) {
    const end = start + bins;
    for (let shift = 1; shift <= growBins; shift++) {
      merge(upright.subarray(start + shift, end), mask.subarray(start, end - shift));
      merge(upright.subarray(start, end - shift), mask.subarray(start + shift, end));
    }
  }
  const merged = upright.slice();
  for (let shift = bins; shift <= Math.min(growCols * bins, length - bins); shift += bins) {
    merge(merged.subarray(shift), upright.subarray(0, length - shift));
    merge(merged.subarray(0, length - shift), upright.subarray(shift));
  }
  return merged;
}
