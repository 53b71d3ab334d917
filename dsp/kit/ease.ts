/** The way from 0 to 1 without a bend at either end, which would be heard as a click. */
export function ease(share: f32): f32 {
  return share * share * (3 - 2 * share);
}
