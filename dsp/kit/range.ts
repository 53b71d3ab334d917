/** Clamps a value. */
export function within(value: f32, least: f32, most: f32): f32 {
  return min(most, max(least, value));
}
