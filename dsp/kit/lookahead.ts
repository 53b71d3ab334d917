/** The longest lookahead of limiters, in ms. */
export const maxLookahead: f32 = 20;
const minLookahead: f32 = 0.1;

/**
 * Converts a time to whole frames. Effect definitions use the same 32-bit arithmetic, so that both agree exactly.
 */
export function toFrames(milliseconds: f32, rate: f32): i32 {
  const seconds = max<f32>(0, milliseconds) * <f32>0.001;
  return <i32>Math.floor(<f64>(seconds * rate) + 0.5);
}

/** The latency of a limiter with a lookahead of `milliseconds`, at most `maxTime`, in frames. */
export function lookaheadFrames(milliseconds: f32, rate: f32, maxTime: f32 = maxLookahead): i32 {
  const time = min(maxTime, max(minLookahead, milliseconds));
  return max(0, toFrames(time, rate) - 1);
}
