import type { RangeChannel } from './definition';

/** Frames that processes read at a time: enough that the way to the page and back costs nothing beside the work. */
export const pieceFrames = 524288;

/** The same frames of several channels. */
export interface RangePiece {
  readonly from: number;
  readonly to: number;
  /** An array a channel. What is neither written nor kept is filled again with a later piece. */
  readonly samples: Float32Array<ArrayBuffer>[];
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
  const read = (from: number, used: Float32Array<ArrayBuffer>[] = []) =>
    Promise.all(
      channels.map((channel, c) =>
        channel.read(from, Math.min(from + size, length), used[c]?.length ? used[c] : undefined),
      ),
    );
  let used: Float32Array<ArrayBuffer>[] | undefined;
  let next = read(0);
  for (let from = 0; from < length; from += size) {
    const samples = await next;
    if (from + size < length) next = read(from + size, used);
    yield { from, to: Math.min(from + size, length), samples };
    used = samples;
  }
}
