import { setFloat } from './floats';

const lowEnd: f64 = 500;
const highStart: f64 = 4000;
/** The middle range contains whole voices, and overlaps its neighbours. */
const midStart: f64 = 300;
const midEnd: f64 = 6000;

/** The ranges that noise reduction can be limited to. */
export const allFrequencies = 0;
export const lowFrequencies = 1;
export const midFrequencies = 2;
export const highFrequencies = 3;
export const lowAndHighFrequencies = 4;

/** Writes a weight for each bin, 1 within a range and 0 outside it. Its edges are an octave wide. */
export function writeFocus(out: usize, bins: i32, hertzPerBin: f32, range: i32): void {
  for (let bin = 0; bin < bins; bin++) {
    setFloat(out, bin, <f32>weightAt(range, <f64>hertzPerBin * bin));
  }
}

function weightAt(range: i32, frequency: f64): f64 {
  const low = 1 - weightAbove(frequency, lowEnd);
  const high = weightAbove(frequency, highStart);
  switch (range) {
    case lowFrequencies:
      return low;
    case midFrequencies:
      return weightAbove(frequency, midStart) * (1 - weightAbove(frequency, midEnd));
    case highFrequencies:
      return high;
    case lowAndHighFrequencies:
      return low + high;
    default:
      return 1;
  }
}

/** From 0 half an octave below a frequency to 1 half an octave above it. */
function weightAbove(frequency: f64, edge: f64): f64 {
  if (frequency <= edge * Math.SQRT1_2) return 0;
  if (frequency >= edge * Math.SQRT2) return 1;
  const angle = Math.PI * (Math.log2(frequency / edge) + 0.5);
  return 0.5 - 0.5 * Math.cos(angle);
}
