/** How far limiters look ahead at most, in ms. */
export const longestTime: f32 = 20;
const shortestTime: f32 = 0.1;

/**
 * A time in whole frames. Effect definitions work it out in the same 32-bit steps, so that both agree to the frame.
 */
export function framesIn(milliseconds: f32, rate: f32): i32 {
  const seconds = max<f32>(0, milliseconds) * <f32>0.001;
  return <i32>Math.floor(<f64>(seconds * rate) + 0.5);
}

/** By how many frames a limiter delays its output to look ahead for so long, `longest` ms at most. */
export function lookaheadFrames(milliseconds: f32, rate: f32, longest: f32 = longestTime): i32 {
  const time = min(longest, max(shortestTime, milliseconds));
  return max(0, framesIn(time, rate) - 1);
}
