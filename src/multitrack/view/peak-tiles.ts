import { columnPeaks, type PeakBudget } from '../../audio/peaks';
import type { SampleChannel } from '../../audio/samples';

const tileColumns = 128;
/**
 * The number of cached zoom levels per channel. While a clip is being stretched, it is drawn at another zoom level than
 * other clips of the same source.
 */
const maxZooms = 2;

interface ZoomLevel {
  readonly framesPerColumn: number;
  readonly tiles: Map<number, Float32Array>;
}

/**
 * Caches the peaks of waveforms, the minimum and maximum per pixel column, in tiles of fixed size. Clips of the same
 * source share them, and neither scrolling nor dragging computes them again.
 */
export class PeakTiles {
  #channels = new WeakMap<SampleChannel, ZoomLevel[]>();

  /**
   * Writes the peaks of `count` columns, beginning at column `first`, to `target` at index `at`. In empty columns, the
   * minimum is greater than the maximum: they have no audio, or the budget was exceeded.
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
  // One more column, to which the last one of the tile is connected.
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

/** Interpolates linearly between the samples, for zoom levels with more columns than samples. */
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
