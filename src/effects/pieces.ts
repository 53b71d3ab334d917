import type { RangeChannel } from './range-job';

/** The frames that processes read at a time: enough to make the cost of messages to the page negligible. */
export const pieceFrames = 524288;

/** Reads the original audio of several channels between two frames. */
export function readChannels(
  channels: readonly RangeChannel[],
  from: number,
  to: number,
): Promise<Float32Array<ArrayBuffer>[]> {
  return Promise.all(channels.map((channel) => channel.read(from, to)));
}

/** The same frames of several channels. The arrays are reused for later pieces. */
export interface RangePiece {
  readonly from: number;
  readonly to: number;
  readonly samples: readonly Float32Array<ArrayBuffer>[];
}

/** If a piece takes longer than this, the page is the bottleneck, and this thread allocates memory for it. */
const maxWaitMs = 1;

/**
 * Reads channels piece by piece, and prefetches the next piece while the current one is processed. `length` can exceed
 * the range, which is followed by silence.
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
    // The page fills the first channel while this thread allocates the second.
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

/**
 * Returns the array or, if it was transferred, a new one. Touches each memory page, since page faults are most of the
 * cost.
 */
function reuseOrAllocate(
  array: Float32Array<ArrayBuffer> | undefined,
  length: number,
): Float32Array<ArrayBuffer> {
  if (array?.length) return array;
  const fresh = new Float32Array(length);
  for (let i = 0; i < length; i += 1024) fresh[i] = 0;
  return fresh;
}
