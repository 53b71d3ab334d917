import { columnPeaks, type PeakBudget } from '../../audio/peaks';
import type { SampleChannel } from '../../audio/samples';

const tileColumns = 128;
/** A stretch that is tried out draws one clip at another zoom than the rest. */
const maxZooms = 2;

interface ZoomLevel {
  readonly framesPerColumn: number;
  readonly tiles: Map<number, Float32Array>;
}

/**
 * What waveforms show of audio, counted from its first frame: lowest and highest values per column. Clips that share a
 * source share its columns, and neither scrolling nor a drag reads any of them again.
 */
export class PeakTiles {
  #channels = new WeakMap<SampleChannel, ZoomLevel[]>();

  /**
   * Writes the pairs of `count` columns from `first` on into `target`. Columns that hold no audio, or for which there was
   * no time, are empty: their lowest value lies above their highest.
   */
  read(
    channel: SampleChannel,
    framesPerColumn: number,
    first: number,
    count: number,
    target: Float32Array,
    at: number,
    budget?: PeakBudget,
  ): void {
    const { tiles } = this.#zoomOf(channel, framesPerColumn);
    for (let column = first; column < first + count; ) {
      const index = Math.floor(column / tileColumns);
      const from = column - index * tileColumns;
      const columns = Math.min(tileColumns - from, first + count - column);
      const tile = tiles.get(index) ?? computeTile(channel, framesPerColumn, index, budget);
      if (!budget?.exceeded) tiles.set(index, tile);
      target.set(tile.subarray(from * 2, (from + columns) * 2), at + (column - first) * 2);
      column += columns;
    }
  }

  #zoomOf(channel: SampleChannel, framesPerColumn: number): ZoomLevel {
    let zooms = this.#channels.get(channel);
    if (!zooms) this.#channels.set(channel, (zooms = []));
    let zoom = zooms.find((known) => known.framesPerColumn === framesPerColumn);
    if (!zoom) {
      zoom = { framesPerColumn, tiles: new Map() };
      zooms.unshift(zoom);
      zooms.length = Math.min(zooms.length, maxZooms);
    }
    return zoom;
  }
}

function computeTile(
  channel: SampleChannel,
  framesPerColumn: number,
  index: number,
  budget?: PeakBudget,
): Float32Array {
  const start = index * tileColumns * framesPerColumn;
  // One column more than the tile shows, for its last one to reach.
  const pairs = new Float32Array((tileColumns + 1) * 2);
  if (framesPerColumn > 1) columnPeaks(channel, start, framesPerColumn, tileColumns + 1, pairs, budget);
  else interpolateSamples(channel, start, framesPerColumn, pairs);
  for (let i = 0; i < tileColumns * 2; i += 2) {
    if (!(pairs[i] <= pairs[i + 1])) pairs.set([1, -1], i);
    else if (pairs[i + 2] > pairs[i + 1]) pairs[i + 1] = pairs[i + 2];
    else if (pairs[i + 3] < pairs[i]) pairs[i] = pairs[i + 3];
  }
  return pairs.subarray(0, tileColumns * 2);
}

/** The line from sample to sample, where these lie further apart than the columns. */
function interpolateSamples(
  channel: SampleChannel,
  start: number,
  framesPerColumn: number,
  pairs: Float32Array,
): void {
  const first = Math.floor(start);
  const columns = pairs.length / 2;
  const samples = channel.toArray(first, Math.ceil(start + columns * framesPerColumn) + 2);
  const valueAt = (frame: number) => {
    const position = frame - first;
    const before = Math.floor(position);
    const value = samples[before];
    return value + ((samples[before + 1] ?? value) - value) * (position - before);
  };
  for (let column = 0; column < columns; column++) {
    const frame = start + column * framesPerColumn;
    pairs[column * 2] = pairs[column * 2 + 1] = frame < channel.length ? valueAt(frame) : Number.NaN;
  }
}
