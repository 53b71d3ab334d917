/** Samples of a channel, beginning at `frame`. */
interface SampleWindow {
  samples: Float32Array;
  frame: number;
}

/**
 * The columns of a waveform. Column c spans the frames from `start` + c × `framesPerColumn` up to the next column, and
 * at least one.
 */
export interface ColumnGrid {
  start: number;
  framesPerColumn: number;
}

/**
 * Finds the lowest and highest sample of each column from `first` up to `end`, and writes them as pairs to the column's
 * index in `pairs`. Ignores NaN. Columns without a valid sample get [Infinity, -Infinity].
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

/** The scan in JavaScript. The DSP module's is ten times as fast. */
export const scanColumns: ColumnScan = ({ samples, frame }, grid, first, end, pairs) => {
  for (let column = first; column < end; column++) {
    pairs[column * 2] = Number.POSITIVE_INFINITY;
    pairs[column * 2 + 1] = Number.NEGATIVE_INFINITY;
    const from = Math.max(0, columnStart(grid, column) - frame);
    const to = Math.min(samples.length, columnEnd(grid, column) - frame);
    widenBySamples(pairs, column, samples, from, to);
  }
};

/** Widens the range in the pair at `index` by the samples from `from` up to `to`. */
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
