import type { RangeChannel } from './range-job';

/** Frames that processes read at a time: enough that the way to the page and back costs nothing beside the work. */
export const pieceFrames = 524288;

/** The old audio of several channels between two frames. */
export function readChannels(
  channels: readonly RangeChannel[],
  from: number,
  to: number,
): Promise<Float32Array<ArrayBuffer>[]> {
  return Promise.all(channels.map((channel) => channel.read(from, to)));
}

/** The same frames of several channels, an array a channel. The arrays serve again for later pieces. */
export interface RangePiece {
  readonly from: number;
  readonly to: number;
  readonly samples: readonly Float32Array<ArrayBuffer>[];
}

/** Who waits longer than this for a piece, in ms, has time to help the page. */
const maxWaitMs = 1;

/**
 * Reads channels from start to end. The next piece is on its way while the one at hand is worked on. `length` may reach
 * beyond the range, where there is silence.
 */
export async function* readPieces(
  channels: readonly RangeChannel[],
  length: number,
  size = pieceFrames,
): AsyncGenerator<RangePiece> {
  let reusable: RangePiece['samples'] | undefined;
  let preallocates = false;
  const read = (from: number) => {
    const to = Math.min(from + size, length);
    // The page works on the first channel while this thread makes memory for the second.
    const arrayFor = (c: number) =>
      preallocates && c % 2 === 1 ? reuseOrAllocate(reusable?.[c], to - from) : reusable?.[c];
    return Promise.all(channels.map((channel, c) => channel.read(from, to, arrayFor(c))));
  };
  let next = read(0);
  for (let from = 0; from < length; from += size) {
    const requested = performance.now();
    const samples = await next;
    if (from > 0 && performance.now() - requested > maxWaitMs) preallocates = true;
    if (from + size < length) next = read(from + size);
    yield { from, to: Math.min(from + size, length), samples };
    reusable = samples;
  }
}

/** Makes fresh memory for an array that was given away, and touches each page of it: that takes most of the time. */
function reuseOrAllocate(
  array: Float32Array<ArrayBuffer> | undefined,
  length: number,
): Float32Array<ArrayBuffer> {
  if (array?.length) return array;
  const fresh = new Float32Array(length);
  for (let i = 0; i < length; i += 1024) fresh[i] = 0;
  return fresh;
}
