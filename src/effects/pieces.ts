import type { RangeChannel } from './definition';

/** Frames that processes read at a time: enough that the way to the page and back costs nothing beside the work. */
export const pieceFrames = 524288;

/** The old audio of several channels between two frames. */
export function readTogether(
  channels: readonly RangeChannel[],
  from: number,
  to: number,
  used?: RangePiece['samples'],
): Promise<Float32Array<ArrayBuffer>[]> {
  return Promise.all(channels.map((channel, c) => channel.read(from, to, used?.[c])));
}

/** The same frames of several channels, an array a channel. The arrays serve again for later pieces. */
export interface RangePiece {
  readonly from: number;
  readonly to: number;
  readonly samples: readonly Float32Array<ArrayBuffer>[];
}

/**
 * Reads channels from start to end. The next piece is on its way while the one at hand is worked on. `length` may reach
 * beyond the range, where there is silence.
 */
export async function* readPieces(
  channels: readonly RangeChannel[],
  length: number,
  size = pieceFrames,
): AsyncGenerator<RangePiece> {
  const read = (from: number, used?: RangePiece['samples']) =>
    readTogether(channels, from, Math.min(from + size, length), used);
  let used: RangePiece['samples'] | undefined;
  let next = read(0);
  for (let from = 0; from < length; from += size) {
    const samples = await next;
    if (from + size < length) next = read(from + size, used);
    yield { from, to: Math.min(from + size, length), samples };
    used = samples;
  }
}
