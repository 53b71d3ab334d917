/** So many pieces are decoded side by side. One processor is left to the page and the sound. */
export const decoderThreads = Math.max(1, (globalThis.navigator?.hardwareConcurrency || 2) - 1);

/** How much of `total` a piece takes: no more than `most`, and as many pieces for each thread, so that all end together. */
export function evenPiece(total: number, most: number): number {
  return total / (decoderThreads * Math.ceil(total / (decoderThreads * most)));
}
