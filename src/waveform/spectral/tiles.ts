import type { SampleChannel } from '../../audio/samples';
import { memoize } from '../../core/memoize';
import { spanContentKey, tileKeyHash, windowContentKey } from './tile-keys';

/** The parameters of the short-time Fourier transform. */
export interface TileAnalysis {
  /** The window size, a power of two. */
  fft: number;
  /** The index of the window function in `spectralWindows`. */
  window: number;
}

/**
 * A part of a spectrogram: up to 256 columns. Its key depends on the content and not on the position, so that an edit
 * keeps the tiles of all other audio.
 */
export interface SpectrogramTile extends TileAnalysis {
  key: string;
  /** Frames between the centres of neighbouring columns. */
  hop: number;
  cols: number;
  /** The document frame at the centre of the first column. */
  centre0: number;
  /** The range of frames that the tile covers. */
  x0: number;
  x1: number;
  /** One contiguous range if the windows overlap, or else the start of each window. */
  read: { contiguous: true; start: number; length: number } | { contiguous: false; gather: number[] };
}

const tileColumns = 256;
/**
 * From this hop on, columns are aligned to the document instead of to its blocks of samples, since blocks may be
 * shorter than the hop.
 */
const gridHop = 1024;

/** Returns a hop with at least one column per pixel, limited to an overlap of 32 windows. */
export function spectrogramHop(framesPerPixel: number, fft: number): number {
  const power = 2 ** Math.min(22, Math.floor(Math.log2(Math.max(1, framesPerPixel))));
  return Math.max(power, minHop(fft));
}

export function minHop(fft: number): number {
  return Math.max(8, fft / 32);
}

/** Returns the tiles that cover a range of a channel. */
export function planSpectrogramTiles(
  channel: SampleChannel,
  start: number,
  end: number,
  hop: number,
  analysis: TileAnalysis,
): SpectrogramTile[] {
  if (channel.length === 0 || end <= start) return [];
  return hop < gridHop
    ? planBlockTiles(channel, start, end, hop, analysis)
    : planGridTiles(channel, start, end, hop, analysis);
}

/** The number of samples that the analysis of a tile needs. */
export function countTileSamples({ read, fft }: SpectrogramTile): number {
  return read.contiguous ? read.length : read.gather.length * fft;
}

/** Reads the samples for the analysis of a tile. Windows that don't overlap are stored one after another. */
export function readTileSamples(
  channel: SampleChannel,
  { read, fft }: SpectrogramTile,
  samples: Float32Array,
): void {
  if (read.contiguous) channel.read(read.start, samples);
  else read.gather.forEach((start, i) => channel.read(start, samples, i * fft, fft));
}

/** Aligns the columns to each block of samples, so that tiles stay valid when the block is moved. */
function planBlockTiles(
  channel: SampleChannel,
  start: number,
  end: number,
  hop: number,
  analysis: TileAnalysis,
): SpectrogramTile[] {
  const from = Math.max(0, Math.floor(start - hop));
  const to = Math.min(channel.length, Math.ceil(end + hop));
  const tiles: SpectrogramTile[] = [];
  if (to <= from) return tiles;
  for (let i = channel.pieceIndex(from); i < channel.pieces.length && channel.starts[i] < to; i++) {
    const { offset, length } = channel.pieces[i];
    const blockStart = channel.starts[i] - offset;
    const firstOwned = Math.ceil(offset / hop);
    const lastOwned = Math.ceil((offset + length) / hop) - 1;
    const first = Math.max(firstOwned, Math.floor((from - blockStart) / hop));
    const last = Math.min(lastOwned, Math.ceil((to - blockStart) / hop));
    if (first > last) continue;
    for (let tile = Math.floor(first / tileColumns); tile <= Math.floor(last / tileColumns); tile++) {
      const firstColumn = Math.max(firstOwned, tile * tileColumns);
      const lastColumn = Math.min(lastOwned, (tile + 1) * tileColumns - 1);
      const key = blockTileKey(channel, i, firstColumn, lastColumn, hop, analysis.fft);
      const next = makeTile(key, blockStart + firstColumn * hop, lastColumn - firstColumn + 1, hop, analysis);
      const before = tiles.at(-1);
      // Columns of adjacent blocks may be more than a hop apart. A gap there would look like a dropout.
      if (before && before.x1 < next.x0) before.x1 = next.x0;
      tiles.push(next);
    }
  }
  return tiles;
}

function blockTileKey(
  channel: SampleChannel,
  piece: number,
  first: number,
  last: number,
  hop: number,
  fft: number,
): string {
  const { block, offset, length } = channel.pieces[piece];
  const blockStart = channel.starts[piece] - offset;
  const half = fft / 2;
  const startsOutside = first * hop - half < offset;
  const endsOutside = last * hop + half > offset + length;
  const within = `b${block.id}:${first}-${last}`;
  const windowAt = (column: number) => blockStart + column * hop - half;
  if (hop >= fft) {
    const outer = [...(startsOutside ? [first] : []), ...(endsOutside && last > first ? [last] : [])];
    const windows = outer.map((column) => spanContentKey(channel, windowAt(column), windowAt(column) + fft));
    return [within, ...windows].join('|');
  }
  if (!startsOutside && !endsOutside) return within;
  return `e${spanContentKey(channel, windowAt(first), windowAt(last) + fft)}`;
}

/** Caches the tiles of a channel, which is immutable. */
const gridTilesOf = memoize((_: SampleChannel) => new Map<string, SpectrogramTile>());

function planGridTiles(
  channel: SampleChannel,
  start: number,
  end: number,
  hop: number,
  analysis: TileAnalysis,
): SpectrogramTile[] {
  const cache = gridTilesOf(channel);
  const lastColumn = Math.ceil(channel.length / hop) - 1;
  const first = Math.max(0, Math.floor((start - hop) / hop));
  const last = Math.min(lastColumn, Math.ceil((end + hop) / hop));
  const tiles: SpectrogramTile[] = [];
  if (last < first) return tiles;
  for (let number = Math.floor(first / tileColumns); number <= Math.floor(last / tileColumns); number++) {
    const name = `${analysis.window}:${analysis.fft}/${hop}/${number}`;
    let tile = cache.get(name);
    if (!tile) cache.set(name, (tile = gridTile(channel, number, lastColumn, hop, analysis)));
    tiles.push(tile);
  }
  return tiles;
}

function gridTile(
  channel: SampleChannel,
  number: number,
  lastColumn: number,
  hop: number,
  analysis: TileAnalysis,
): SpectrogramTile {
  const { fft } = analysis;
  const first = number * tileColumns;
  const cols = Math.min(lastColumn, first + tileColumns - 1) - first + 1;
  const windowAt = (column: number) => (first + column) * hop - fft / 2;
  const content =
    hop < fft
      ? spanContentKey(channel, windowAt(0), windowAt(cols - 1) + fft)
      : Array.from({ length: cols }, (_, i) => windowContentKey(channel, windowAt(i), fft)).join(';');
  return makeTile(`d${first}:${cols}:${tileKeyHash(content)}`, first * hop, cols, hop, analysis);
}

function makeTile(
  content: string,
  centre0: number,
  cols: number,
  hop: number,
  { fft, window }: TileAnalysis,
): SpectrogramTile {
  const start = centre0 - fft / 2;
  const lastCenter = centre0 + (cols - 1) * hop;
  return {
    key: `${window}:${fft}/${hop}/${content}`,
    fft,
    window,
    hop,
    cols,
    centre0,
    x0: centre0 - hop / 2,
    x1: lastCenter + hop / 2,
    read:
      hop < fft
        ? { contiguous: true, start, length: (cols - 1) * hop + fft }
        : { contiguous: false, gather: Array.from({ length: cols }, (_, i) => start + i * hop) },
  };
}
