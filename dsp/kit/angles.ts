/** Approximations of atan2, sine and cosine for four values at a time, with errors of about a millionth. */

const halfPi = f32x4.splat(<f32>(Math.PI / 2));
const pi = f32x4.splat(<f32>Math.PI);
const twoPi = f32x4.splat(<f32>(2 * Math.PI));
const cyclesPerRadian = f32x4.splat(<f32>(0.5 / Math.PI));
const signs = f32x4.splat(-0.0);
const smallest = f32x4.splat(1e-37);

/** The angles of four complex numbers, from -π to π. That of 0 is 0. */
export function angleOf(re: v128, im: v128): v128 {
  const width = f32x4.abs(re);
  const height = f32x4.abs(im);
  const steep = f32x4.gt(height, width);
  const longer = f32x4.max(f32x4.max(width, height), smallest);
  const slope = f32x4.div(f32x4.min(width, height), longer);
  const square = f32x4.mul(slope, slope);
  let sum = f32x4.splat(0.00681177937);
  sum = f32x4.add(f32x4.mul(sum, square), f32x4.splat(-0.0336041799));
  sum = f32x4.add(f32x4.mul(sum, square), f32x4.splat(0.0796236276));
  sum = f32x4.add(f32x4.mul(sum, square), f32x4.splat(-0.132333398));
  sum = f32x4.add(f32x4.mul(sum, square), f32x4.splat(0.19807815));
  sum = f32x4.add(f32x4.mul(sum, square), f32x4.splat(-0.33317368));
  sum = f32x4.add(f32x4.mul(sum, square), f32x4.splat(0.999996112));
  let angle = f32x4.mul(sum, slope);
  angle = v128.bitselect(f32x4.sub(halfPi, angle), angle, steep);
  angle = v128.bitselect(f32x4.sub(pi, angle), angle, f32x4.lt(re, f32x4.splat(0)));
  return v128.or(angle, v128.and(im, signs));
}

/** Wraps angles to the range from -π to π. */
export function wrapAngle(angle: v128): v128 {
  return f32x4.sub(angle, f32x4.mul(twoPi, f32x4.nearest(f32x4.mul(angle, cyclesPerRadian))));
}

/** Cosines of angles from -π to π. */
export function cosineOf(angle: v128): v128 {
  return sineNearZero(f32x4.sub(halfPi, f32x4.abs(angle)));
}

/** Sines of angles from -π to π. */
export function sineOf(angle: v128): v128 {
  const size = f32x4.abs(angle);
  const folded = f32x4.min(size, f32x4.sub(pi, size));
  return v128.xor(sineNearZero(folded), v128.and(angle, signs));
}

/** Sines of angles from -π / 2 to π / 2. */
function sineNearZero(angle: v128): v128 {
  const square = f32x4.mul(angle, angle);
  let sum = f32x4.splat(2.59048836e-6);
  sum = f32x4.add(f32x4.mul(sum, square), f32x4.splat(-0.000198008977));
  sum = f32x4.add(f32x4.mul(sum, square), f32x4.splat(0.00833289982));
  sum = f32x4.add(f32x4.mul(sum, square), f32x4.splat(-0.166666476));
  sum = f32x4.add(f32x4.mul(sum, square), f32x4.splat(0.999999977));
  return f32x4.mul(sum, angle);
}
