/** The number of decoder threads. One processor is left for the page and playback. */
export const decoderThreads = Math.max(1, (globalThis.navigator?.hardwareConcurrency || 2) - 1);

/**
 * Returns a piece size of at most `maxSize` that gives each thread the same number of pieces, so that all finish
 * together.
 */
export function balancedPieceSize(total: number, maxSize: number): number {
  return total / (decoderThreads * Math.ceil(total / (decoderThreads * maxSize)));
}
