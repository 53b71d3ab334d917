/** An S-curve from 0 to 1 without a corner at either end, which would click. */
export function ease(share: f32): f32 {
  return share * share * (3 - 2 * share);
}
