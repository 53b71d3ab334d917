export function clamp(value: f32, lowest: f32, highest: f32): f32 {
  return min(highest, max(lowest, value));
}
