import {
  type ColumnGrid,
  type ColumnScan,
  columnEnd,
  columnStart,
  scanColumns,
  widenBySamples,
} from './column-scan';
import { blockFrames, type SampleBlock, type SampleChannel } from './samples';

/**
 * The peaks of a block at two levels of detail: minimum and maximum per 256 and per 4096 samples, as [min, max] pairs.
 */
export interface BlockPeaks {
  readonly fine: Float32Array<ArrayBuffer>;
  readonly coarse: Float32Array<ArrayBuffer>;
}

const fineFrames = 256;
const finePerCoarse = 16;

/** The width in frames from which on it is faster to read cached peaks than samples. */
const minWideColumnFrames = 2 * fineFrames;

let scan: ColumnScan = scanColumns;
let scratch: Float32Array | undefined;

/** Replaces the scan by a faster one. */
export function setColumnScan(faster: ColumnScan): void {
  scan = faster;
}

/**
 * The time that one display frame may spend on finding peaks, so that an hour of audio is drawn progressively instead
 * of blocking the page.
 */
export class PeakBudget {
  /** Whether the time has run out. */
  exceeded = false;
  readonly #end: number;

  constructor(milliseconds: number) {
    this.#end = performance.now() + milliseconds;
  }

  /** Returns whether there is time left, and updates `exceeded`. */
  checkTime(): boolean {
    this.exceeded ||= performance.now() > this.#end;
    return !this.exceeded;
  }
}

/** The peaks of a block, computed lazily and cached in the block. */
export function getBlockPeaks(block: SampleBlock): BlockPeaks {
  block.peaks ??= computeBlockPeaks(block.data);
  return block.peaks;
}

/**
 * The lowest and highest sample of each column of a waveform, as pairs. Column 0 starts at frame `start`. Columns
 * without samples, or beyond the budget, are NaN. Allocates nothing if `pairs` is given.
 */
export function columnPeaks(
  channel: SampleChannel,
  start: number,
  framesPerColumn: number,
  columns: number,
  pairs: Float32Array = new Float32Array(columns * 2),
  budget?: PeakBudget,
): Float32Array {
  const grid = { start, framesPerColumn };
  let first = 0;
  while (first < columns && columnEnd(grid, first) <= 0) first++;
  let end = columns;
  while (end > first && columnStart(grid, end - 1) >= channel.length) end--;
  pairs.fill(Number.NaN, 0, first * 2);
  pairs.fill(Number.NaN, end * 2, columns * 2);
  if (framesPerColumn < minWideColumnFrames) readNarrowColumns(channel, grid, first, end, pairs);
  else readWideColumns(channel, grid, first, end, pairs, budget);
  for (let i = first * 2; i < end * 2; i += 2) {
    if (pairs[i] > pairs[i + 1]) pairs.fill(Number.NaN, i, i + 2);
  }
  return pairs;
}

/** The absolute peak of a range over all channels. */
export function highestPeak(channels: readonly SampleChannel[], start: number, end: number): number {
  const peaks = channels.flatMap((channel) => [...columnPeaks(channel, start, end - start, 1)]);
  return Math.max(...peaks.map(Math.abs));
}

/** Computes the peaks of a block. Threads use it to send them along with the samples. */
export function computeBlockPeaks(data: Float32Array): BlockPeaks {
  const groups = Math.ceil(data.length / fineFrames);
  const fine = new Float32Array(groups * 2);
  scan({ samples: data, frame: 0 }, { start: 0, framesPerColumn: fineFrames }, 0, groups, fine);
  const coarse = new Float32Array(Math.ceil(groups / finePerCoarse) * 2);
  for (let group = 0; group < coarse.length / 2; group++) {
    clearPair(coarse, group);
    widenByPairs(coarse, group, fine, group * finePerCoarse, Math.min(groups, (group + 1) * finePerCoarse));
  }
  return { fine, coarse };
}

function readNarrowColumns(
  channel: SampleChannel,
  grid: ColumnGrid,
  first: number,
  end: number,
  pairs: Float32Array,
): void {
  scratch ??= new Float32Array(blockFrames);
  const columnsAtOnce = Math.floor(blockFrames / (grid.framesPerColumn + 1));
  for (let column = first; column < end; column += columnsAtOnce) {
    const last = Math.min(end, column + columnsAtOnce);
    const frame = Math.max(0, columnStart(grid, column));
    const frames = Math.min(channel.length, columnEnd(grid, last - 1)) - frame;
    const samples = channel.read(frame, scratch, 0, frames).subarray(0, frames);
    scan({ samples, frame }, grid, column, last, pairs);
  }
}

function readWideColumns(
  channel: SampleChannel,
  grid: ColumnGrid,
  first: number,
  end: number,
  pairs: Float32Array,
  budget?: PeakBudget,
): void {
  const { pieces, starts, length } = channel;
  let index = channel.pieceIndex(columnStart(grid, first));
  for (let column = first; column < end; column++) {
    let from = Math.max(0, columnStart(grid, column));
    const to = Math.min(length, columnEnd(grid, column));
    clearPair(pairs, column);
    while (from < to) {
      while (starts[index + 1] <= from) index++;
      const { block, offset } = pieces[index];
      if (!block.peaks && budget && !budget.checkTime()) {
        pairs.fill(Number.NaN, column * 2, column * 2 + 2);
        break;
      }
      const pieceEnd = Math.min(to, starts[index + 1]);
      const blockOffset = offset - starts[index];
      widenByBlock(pairs, column, block, from + blockOffset, pieceEnd + blockOffset);
      from = pieceEnd;
    }
  }
}

/** Widens the range of a column by some samples of a block, using as few cached peaks as possible. */
function widenByBlock(
  pairs: Float32Array,
  column: number,
  block: SampleBlock,
  from: number,
  to: number,
): void {
  if (to - from < minWideColumnFrames) {
    widenBySamples(pairs, column, block.data, from, to);
    return;
  }
  const { fine, coarse } = getBlockPeaks(block);
  const first = Math.ceil(from / fineFrames);
  const end = Math.floor(to / fineFrames);
  const firstCoarse = Math.ceil(first / finePerCoarse);
  const endCoarse = Math.floor(end / finePerCoarse);
  if (firstCoarse < endCoarse) {
    widenByPairs(pairs, column, coarse, firstCoarse, endCoarse);
    widenByPairs(pairs, column, fine, first, firstCoarse * finePerCoarse);
    widenByPairs(pairs, column, fine, endCoarse * finePerCoarse, end);
  } else {
    widenByPairs(pairs, column, fine, first, end);
  }
  // The remaining samples at both ends only have to be read if the peaks of their group exceed the column's range.
  if (from < first * fineFrames && wouldWiden(pairs, column, fine, first - 1)) {
    widenBySamples(pairs, column, block.data, from, first * fineFrames);
  }
  if (end * fineFrames < to && wouldWiden(pairs, column, fine, end)) {
    widenBySamples(pairs, column, block.data, end * fineFrames, to);
  }
}

function widenByPairs(
  pairs: Float32Array,
  column: number,
  groups: Float32Array,
  first: number,
  end: number,
): void {
  let low = pairs[column * 2];
  let high = pairs[column * 2 + 1];
  for (let i = first * 2; i < end * 2; i += 2) {
    if (groups[i] < low) low = groups[i];
    if (groups[i + 1] > high) high = groups[i + 1];
  }
  pairs[column * 2] = low;
  pairs[column * 2 + 1] = high;
}

function wouldWiden(pairs: Float32Array, column: number, groups: Float32Array, group: number): boolean {
  return groups[group * 2] < pairs[column * 2] || groups[group * 2 + 1] > pairs[column * 2 + 1];
}

function clearPair(pairs: Float32Array, column: number): void {
  pairs[column * 2] = Number.POSITIVE_INFINITY;
  pairs[column * 2 + 1] = Number.NEGATIVE_INFINITY;
}
