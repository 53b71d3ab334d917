const two = f32x4.splat(2);
const three = f32x4.splat(3);

/** An S-curve from 0 to 1 without a corner at either end, which would click. */
export function smoothstep(position: f32): f32 {
  return position * position * (3 - 2 * position);
}

/** The same for four positions. */
export function smoothstepLanes(positions: v128): v128 {
  return f32x4.mul(f32x4.mul(positions, positions), f32x4.sub(three, f32x4.mul(two, positions)));
}
