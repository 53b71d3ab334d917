/** An S-curve from 0 to 1 without a corner at either end, which would click. */
export function smoothstep(position: f32): f32 {
  return position * position * (3 - 2 * position);
}
