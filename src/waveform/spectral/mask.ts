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

/** So a telephone recording is cut as finely as any other. */
const usualSeconds = 0.043;

/** The columns that an edit of the selection needs, two windows before and after it included. */
export function spectralMaskPlan(selection: SpectralSelection | null, rate: number): MaskPlan | null {
  const bounds = spectralSelectionBounds(selection);
  if (!selection || !bounds) return null;
  const n = windowSize(selection, rate);
  const hop = n / 4;
  const start = Math.floor(bounds.t0) - 2 * n;
  const end = Math.ceil(bounds.t1) + 2 * n;
  const cols = Math.floor((end - start - n) / hop) + 1;
  return { start, length: (cols - 1) * hop + n, cols, first: n / 2, n, hop };
}

/**
 * Longer windows tell frequencies apart more finely, and times less. A long line of hum gets longer ones, or the voice
 * beside it would go along; a short smack gets shorter ones, or what sounds before and after it would.
 */
function windowSize({ shapes }: SpectralSelection, rate: number): number {
  const usual = 2 ** clamp(Math.round(Math.log2(usualSeconds * rate)), 8, 12);
  const boxes = shapes.flatMap((shape) => shapeBounds(shape) ?? []);
  const lengths = boxes.map(({ t0, t1 }) => t1 - t0);
  const heights = boxes.map(({ f0, f1 }) => (f1 - f0) / rate);
  const [shortest, longest] = [Math.min(...lengths), Math.max(...lengths)];
  const [lowest, highest] = [Math.min(...heights), Math.max(...heights)];
  let n = usual;
  while (n < 4 * usual && highest < 16 / n && shortest >= 64 * n) n *= 2;
  while (n > usual / 4 && lowest >= 32 / n && longest < 2 * n) n /= 2;
  return n;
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
  mergeNeighbours(mask, bins, growBins, growCols, (cells, others) => {
    for (let i = 0; i < cells.length; i++) if (others[i] > cells[i]) cells[i] = others[i];
  });
}

/** Gives each cell the mean of those around it. There are zeros before the first column and after the last. */
export function blurMask(mask: Float32Array, bins: number, growBins: number, growCols: number): void {
  mergeNeighbours(mask, bins, growBins, growCols, (cells, others) => {
    for (let i = 0; i < cells.length; i++) cells[i] += others[i];
  });
  const share = 1 / ((2 * growBins + 1) * (2 * growCols + 1));
  for (let i = 0; i < mask.length; i++) mask[i] *= share;
}

/**
 * Merges into each cell its neighbours within its column, then those of the same bin in the columns beside it. It
 * remembers only a few columns as they were: fresh memory for a whole mask takes longer than the work.
 */
function mergeNeighbours(
  mask: Float32Array,
  bins: number,
  growBins: number,
  growCols: number,
  merge: (cells: Float32Array, others: Float32Array) => void,
): void {
  const columnAt = (start: number) => mask.subarray(start, start + bins);
  const old = new Float32Array(bins + 2 * growBins);
  for (let start = 0; start < mask.length; start += bins) {
    const cells = columnAt(start);
    // The outermost bins go on beyond the ends: a selection of the full height takes them whole.
    old.fill(cells[0], 0, growBins).fill(cells[bins - 1], growBins + bins);
    old.set(cells, growBins);
    for (let shift = 0; shift <= 2 * growBins; shift++) {
      if (shift !== growBins) merge(cells, old.subarray(shift, shift + bins));
    }
  }
  const before = Array.from({ length: growCols + 1 }, () => new Float32Array(bins));
  for (let start = 0; start < mask.length; start += bins) {
    const cells = columnAt(start);
    const own = before.shift()!;
    own.set(cells);
    for (const column of before) merge(cells, column);
    before.push(own);
    const last = Math.min(start + growCols * bins, mask.length - bins);
    for (let next = start + bins; next <= last; next += bins) merge(cells, columnAt(next));
  }
}
