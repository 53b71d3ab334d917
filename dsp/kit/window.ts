import { setFloat } from './floats';

/** The window functions of the analyzers. Callers pass these numbers. */
export const hannWindow = 0;
export const hammingWindow = 1;
export const blackmanWindow = 2;
export const blackmanHarrisWindow = 3;

/**
 * Writes a periodic window of `size` floats, or the first `count` of them. Copies at a hop of size / 4 add up to a
 * constant.
 */
export function writeWindow(target: usize, size: i32, shape: i32, count: i32 = size): void {
  // Effects write windows in real time: a complex rotation per sample is faster than a cosine.
  const stepRe = Math.cos((2 * Math.PI) / size);
  const stepIm = Math.sin((2 * Math.PI) / size);
  let re: f64 = 1;
  let im: f64 = 0;
  for (let i = 0; i < count; i++) {
    setFloat(target, i, <f32>windowAt(re, shape));
    const next = re * stepRe - im * stepIm;
    im = re * stepIm + im * stepRe;
    re = next;
  }
}

/** A window where the cosine of its angle is `cos`. */
function windowAt(cos: f64, shape: i32): f64 {
  const cosOfDouble = 2 * cos * cos - 1;
  switch (shape) {
    case hannWindow:
      return 0.5 - 0.5 * cos;
    case hammingWindow:
      return 0.54 - 0.46 * cos;
    case blackmanWindow:
      return 0.42 - 0.5 * cos + 0.08 * cosOfDouble;
    case blackmanHarrisWindow:
      return 0.35875 - 0.48829 * cos + 0.14128 * cosOfDouble - 0.01168 * cos * (2 * cosOfDouble - 1);
    default:
      return 1;
  }
}
