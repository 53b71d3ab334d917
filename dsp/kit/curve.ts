import { powersToDecibels } from './decibels';
import { floatAt, pointerTo, setFloat } from './floats';

/**
 * Interpolates a curve at every bin of a spectrum. Its points are pairs of a frequency in Hz, ascending, and a value.
 * The interpolation is linear in frequency or in its logarithm, and constant outside the points. Without points, the
 * value is 0. From a first point at 1 Hz or below, it is always linear in frequency.
 */
export function interpolateCurve(
  out: usize,
  bins: i32,
  hertzPerBin: f32,
  points: usize,
  pointCount: i32,
  logarithmic: bool,
): void {
  const spacing = f32x4.splat(hertzPerBin);
  const four = f32x4.splat(4);
  let indices = f32x4(0, 1, 2, 3);
  for (let at = out, end = pointerTo(out, bins); at < end; at += 16) {
    const frequencies = f32x4.mul(indices, spacing);
    // The base of the logarithm doesn't matter.
    v128.store(at, logarithmic ? powersToDecibels(frequencies) : frequencies);
    indices = f32x4.add(indices, four);
  }
  let next = 0;
  let left: f32 = -f32.MAX_VALUE;
  let right = pointCount > 0 ? positionOf(points, 0, logarithmic) : f32.MAX_VALUE;
  let from: f32 = 0;
  let slope: f32 = 0;
  if (pointCount > 0) from = floatAt(points, 1);
  for (let bin = 0; bin < bins; bin++) {
    const position = floatAt(out, bin);
    while (position > right) {
      left = right;
      from = floatAt(points, 2 * next + 1);
      next++;
      if (next == pointCount) {
        right = f32.MAX_VALUE;
        slope = 0;
      } else {
        right = positionOf(points, next, logarithmic);
        slope = (floatAt(points, 2 * next + 1) - from) / max<f32>(right - left, 1e-6);
      }
    }
    setFloat(out, bin, slope == 0 ? from : from + slope * (position - left));
  }
  if (logarithmic && pointCount > 1 && floatAt(points, 0) <= 1)
    interpolateFirstSegment(out, bins, hertzPerBin, points);
}

/** Writes the bins up to the second point. */
function interpolateFirstSegment(out: usize, bins: i32, hertzPerBin: f32, points: usize): void {
  const first = floatAt(points, 0);
  const value = floatAt(points, 1);
  const second = floatAt(points, 2);
  const slope = (floatAt(points, 3) - value) / max<f32>(second - first, 1e-6);
  for (let bin = 0; bin < bins && <f32>bin * hertzPerBin < second; bin++) {
    setFloat(out, bin, value + slope * max<f32>(0, <f32>bin * hertzPerBin - first));
  }
}

function positionOf(points: usize, index: i32, logarithmic: bool): f32 {
  const frequency = floatAt(points, 2 * index);
  return logarithmic ? <f32>(10 * Math.log10(max<f64>(frequency, 1e-9))) : frequency;
}
