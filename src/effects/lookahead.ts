/**
 * Converts milliseconds to frames in 32-bit arithmetic, like the kernels. A rounding difference would shift the audio
 * by a frame.
 */
export function msToFrames(ms: number, rate: number): number {
  const seconds = Math.fround(Math.fround(Math.max(0, ms)) * Math.fround(0.001));
  return Math.round(Math.fround(seconds * Math.fround(rate)));
}

/** The latency of a limiter with a lookahead of `ms`, in frames. */
export function lookaheadFrames(ms: number, rate: number, maxMs = 20): number {
  const frames = msToFrames(Math.min(maxMs, Math.max(0.1, ms)), rate);
  return Math.max(1, frames) - 1;
}
