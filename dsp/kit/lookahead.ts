/** The longest lookahead of limiters, in ms. */
export const longestTime: f32 = 20;
const shortestTime: f32 = 0.1;

/**
 * Converts a time to whole frames. Effect definitions use the same 32-bit arithmetic, so that both agree exactly.
 */
export function framesIn(milliseconds: f32, rate: f32): i32 {
  const seconds = max<f32>(0, milliseconds) * <f32>0.001;
  return <i32>Math.floor(<f64>(seconds * rate) + 0.5);
}

/** The latency of a limiter with a lookahead of `milliseconds`, at most `longest`, in frames. */
export function lookaheadFrames(milliseconds: f32, rate: f32, longest: f32 = longestTime): i32 {
  const time = min(longest, max(shortestTime, milliseconds));
  return max(0, framesIn(time, rate) - 1);
}
