/** Samples that stand for the frames of a channel from `frame` on. */
interface SampleWindow {
  samples: Float32Array;
  frame: number;
}

/** Column c spans the frames from `start` + c × `framesPerColumn` up to the next one, and at least one. */
export interface ColumnGrid {
  start: number;
  framesPerColumn: number;
}

/**
 * Writes the lowest and the highest sample of each column from `first` up to `end` as a pair at the column's
 * place in `pairs`. Passes over what is not a number; a column of nothing else gets infinities.
 */
export type ColumnScan = (
  window: SampleWindow,
  grid: ColumnGrid,
  first: number,
  end: number,
  pairs: Float32Array,
) => void;

export function columnStart({ start, framesPerColumn }: ColumnGrid, column: number): number {
  return Math.floor(start + column * framesPerColumn);
}

export function columnEnd(grid: ColumnGrid, column: number): number {
  return Math.max(columnStart(grid, column) + 1, columnStart(grid, column + 1));
}

/** The scan as every browser has it. The DSP module does the same ten times as fast. */
export const scanColumns: ColumnScan = ({ samples, frame }, grid, first, end, pairs) => {
  for (let column = first; column < end; column++) {
    pairs[column * 2] = Number.POSITIVE_INFINITY;
    pairs[column * 2 + 1] = Number.NEGATIVE_INFINITY;
    const from = Math.max(0, columnStart(grid, column) - frame);
    const to = Math.min(samples.length, columnEnd(grid, column) - frame);
    widenBySamples(pairs, column, samples, from, to);
  }
};

/** Makes the pair at `index` span the samples from `from` up to `to` as well. */
export function widenBySamples(
  pairs: Float32Array,
  index: number,
  samples: Float32Array,
  from: number,
  to: number,
): void {
  let low = pairs[index * 2];
  let high = pairs[index * 2 + 1];
  for (let i = from; i < to; i++) {
    const sample = samples[i];
    if (sample < low) low = sample;
    if (sample > high) high = sample;
  }
  pairs[index * 2] = low;
  pairs[index * 2 + 1] = high;
}
