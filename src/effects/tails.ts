/**
 * Frames until a delay with feedback has fallen by 60 dB, at most half a minute. `gain` is what one round
 * through the loop leaves.
 */
export function feedbackTailFrames(delayFrames: number, gain: number, rate: number): number {
  const maxFrames = 30 * rate;
  if (gain >= 0.999) return maxFrames;
  const repeats = gain > 0.001 ? Math.ceil(-3 / Math.log10(gain)) + 1 : 1;
  return Math.round(Math.min(maxFrames, delayFrames * repeats));
}

/**
 * Frames until a reverb has decayed, with a quarter of a second to spare. `delay` is what comes before the decay.
 * Times are in ms; no reverb decays in less than 50.
 */
export function reverbTailFrames(decay: number, delay: number, rate: number): number {
  return Math.round(((Math.max(50, decay) + delay + 250) * rate) / 1000);
}
