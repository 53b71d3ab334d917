/** Frames in `ms` milliseconds, counted in 32 bits as the kernels count: one frame off shifts the audio. */
export function msToFrames(ms: number, rate: number): number {
  const seconds = Math.fround(Math.fround(Math.max(0, ms)) * Math.fround(0.001));
  return Math.round(Math.fround(seconds * Math.fround(rate)));
}

/** Frames by which a limiter delays the audio to see peaks `ms` ahead, at most `most` ms. */
export function lookaheadFrames(ms: number, rate: number, maxMs = 20): number {
  const frames = msToFrames(Math.min(maxMs, Math.max(0.1, ms)), rate);
  return Math.max(1, frames) - 1;
}
