/** The time in which a feedback delay decays by 60 dB, in frames, at most half a minute. `gain` is the loop gain. */
export function feedbackTailFrames(delayFrames: number, gain: number, rate: number): number {
  const maxFrames = 30 * rate;
  if (gain >= 0.999) return maxFrames;
  const repeats = gain > 0.001 ? Math.ceil(-3 / Math.log10(gain)) + 1 : 1;
  return Math.round(Math.min(maxFrames, delayFrames * repeats));
}

/**
 * The time in which a reverb decays, in frames, plus a margin of 250 ms. `delay` precedes the decay. Both times are in
 * ms; the minimum decay is 50 ms.
 */
export function reverbTailFrames(decay: number, delay: number, rate: number): number {
  return Math.round(((Math.max(50, decay) + delay + 250) * rate) / 1000);
}
