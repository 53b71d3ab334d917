import { columnPeaks, type PeakBudget } from '../audio/peaks';
import { SampleChannel, type SamplePiece } from '../audio/samples';

/**
 * The minimum number of cells per pixel column. A peak may be drawn half a cell beside its column, which is invisible.
 */
const minCellsPerColumn = 4;
/** Shorter cells are no faster than reading the samples. */
const minCellFrames = 512;

/**
 * The peaks of a whole channel, cached in cells of a fixed duration. While a recording grows, only its end is read, and
 * the cached cells are combined into fewer columns.
 */
export class OverviewPeaks {
  #channel = SampleChannel.empty();
  #cellFrames = 0;
  #cells = new Float32Array();

  /** Returns the same pairs as `columnPeaks`, for the whole channel. */
  read(channel: SampleChannel, framesPerColumn: number, columns: number, budget: PeakBudget): Float32Array {
    const cellFrames = 2 ** Math.floor(Math.log2(framesPerColumn / minCellsPerColumn));
    if (cellFrames < minCellFrames) {
      return columnPeaks(channel, 0, framesPerColumn, columns, undefined, budget);
    }
    const count = Math.ceil(channel.length / cellFrames);
    this.#update(channel, cellFrames, count, budget);
    const cells = this.#cells;
    const pairs = new Float32Array(columns * 2);
    for (let column = 0, i = 0; column < columns; column++) {
      const end = 2 * Math.min(count, Math.round(((column + 1) * framesPerColumn) / cellFrames));
      let low = Number.POSITIVE_INFINITY;
      let high = Number.NEGATIVE_INFINITY;
      for (; i < end; i += 2) {
        if (cells[i] < low) low = cells[i];
        if (cells[i + 1] > high) high = cells[i + 1];
      }
      pairs[column * 2] = low <= high ? low : Number.NaN;
      pairs[column * 2 + 1] = low <= high ? high : Number.NaN;
    }
    return pairs;
  }

  #update(channel: SampleChannel, cellFrames: number, count: number, budget: PeakBudget): void {
    const same = cellFrames === this.#cellFrames ? unchangedFrames(channel, this.#channel) : 0;
    const kept = Math.floor(same / cellFrames);
    if (this.#cells.length < count * 2) {
      const cells = new Float32Array(count * 4);
      cells.set(this.#cells);
      this.#cells = cells;
    }
    const changed = this.#cells.subarray(kept * 2, count * 2);
    columnPeaks(channel, kept * cellFrames, cellFrames, count - kept, changed, budget);
    this.#cellFrames = cellFrames;
    // If the budget was exceeded, cells are missing, and everything is read again.
    this.#channel = budget.exceeded ? SampleChannel.empty() : channel;
  }
}

/** The number of frames at the start that two channels have in common. */
function unchangedFrames({ pieces, starts }: SampleChannel, other: SampleChannel): number {
  let same = 0;
  while (same < pieces.length && isSamePiece(pieces[same], other.pieces[same])) same++;
  return starts[same];
}

/**
 * Whether two pieces have the same samples. Most are the same object, since edits only create new pieces at their
 * edges.
 */
function isSamePiece(one: SamplePiece, other?: SamplePiece): boolean {
  return (
    one === other ||
    (one.block === other?.block && one.offset === other.offset && one.length === other.length)
  );
}
