import { setFloat } from './floats';

/** The shapes that analyzers offer, by the numbers that callers give. */
export const hannWindow = 0;
export const hammingWindow = 1;
export const blackmanWindow = 2;
export const blackmanHarrisWindow = 3;
export const rectangularWindow = 4;

/** Writes a periodic window of `size` floats: its copies at size / 4 apart add up to a constant. */
export function writeWindow(target: usize, size: i32, shape: i32): void {
  for (let i = 0; i < size; i++) {
    setFloat(target, i, <f32>windowAt((2 * Math.PI * i) / size, shape));
  }
}

function windowAt(angle: f64, shape: i32): f64 {
  const cos = Math.cos(angle);
  switch (shape) {
    case hannWindow:
      return 0.5 - 0.5 * cos;
    case hammingWindow:
      return 0.54 - 0.46 * cos;
    case blackmanWindow:
      return 0.42 - 0.5 * cos + 0.08 * Math.cos(2 * angle);
    case blackmanHarrisWindow:
      return 0.35875 - 0.48829 * cos + 0.14128 * Math.cos(2 * angle) - 0.01168 * Math.cos(3 * angle);
    default:
      return 1;
  }
}
