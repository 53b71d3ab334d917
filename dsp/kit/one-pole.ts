/** The coefficient of a one-pole low-pass with the given cutoff frequency: the weight of each new sample. */
export function onePoleCoefficient(frequency: f32, rate: f32): f32 {
  const highest: f32 = 0.3;
  return 1 - Mathf.exp((-2 * Mathf.PI * min(frequency, highest * rate)) / rate);
}
