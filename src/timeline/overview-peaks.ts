import { columnPeaks, type PeakBudget } from '../audio/peaks';
import { SampleChannel, type SamplePiece } from '../audio/samples';

/** At least. A sample may be shown half a cell beside its column, which nobody sees. */
const cellsPerColumn = 4;
/** Shorter ones are no quicker than the samples themselves. */
const shortestCell = 512;

/**
 * The peaks of a whole channel. It keeps them in cells of a fixed duration: while a recording grows, only its end
 * is looked at, and the rest moves closer together.
 */
export class OverviewPeaks {
  #channel = SampleChannel.empty();
  #cellFrames = 0;
  #cells = new Float32Array();

  /** Pairs as `columnPeaks` gives them for the whole channel. */
  read(channel: SampleChannel, framesPerColumn: number, columns: number, budget: PeakBudget): Float32Array {
    const cellFrames = 2 ** Math.floor(Math.log2(framesPerColumn / cellsPerColumn));
    if (cellFrames < shortestCell) {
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
    const same = cellFrames === this.#cellFrames ? sameFrames(channel, this.#channel) : 0;
    const kept = Math.floor(same / cellFrames);
    if (this.#cells.length < count * 2) {
      const cells = new Float32Array(count * 4);
      cells.set(this.#cells);
      this.#cells = cells;
    }
    const changed = this.#cells.subarray(kept * 2, count * 2);
    columnPeaks(channel, kept * cellFrames, cellFrames, count - kept, changed, budget);
    this.#cellFrames = cellFrames;
    // What the budget has left out is looked for again.
    this.#channel = budget.exceeded ? SampleChannel.empty() : channel;
  }
}

/** From the start of both up to the first piece that differs. */
function sameFrames({ pieces, starts }: SampleChannel, other: SampleChannel): number {
  let same = 0;
  while (same < pieces.length && isSame(pieces[same], other.pieces[same])) same++;
  return starts[same];
}

/** Edits make new pieces only where they cut one, so that nearly all are the very same objects. */
function isSame(one: SamplePiece, other?: SamplePiece): boolean {
  return (
    one === other ||
    (one.block === other?.block && one.offset === other.offset && one.length === other.length)
  );
}
