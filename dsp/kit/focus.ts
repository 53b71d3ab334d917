import { setFloat } from './floats';

const lowToMid: f64 = 500;
const midToHigh: f64 = 4000;

/** The ranges that restoration can keep to. */
export const allFrequencies = 0;
export const lowFrequencies = 1;
export const midFrequencies = 2;
export const highFrequencies = 3;
export const lowAndHighFrequencies = 4;

/** Writes how much each bin belongs to a range, from 0 to 1. Neighbouring ranges fade over within an octave. */
export function writeFocus(out: usize, bins: i32, hertzPerBin: f32, range: i32): void {
  for (let bin = 0; bin < bins; bin++) {
    const frequency = <f64>hertzPerBin * bin;
    setFloat(out, bin, <f32>shareOf(range, above(frequency, lowToMid), above(frequency, midToHigh)));
  }
}

function shareOf(range: i32, aboveLow: f64, aboveMid: f64): f64 {
  switch (range) {
    case lowFrequencies:
      return 1 - aboveLow;
    case midFrequencies:
      return aboveLow * (1 - aboveMid);
    case highFrequencies:
      return aboveMid;
    case lowAndHighFrequencies:
      return 1 - aboveLow * (1 - aboveMid);
    default:
      return 1;
  }
}

/** From 0 half an octave below a frequency to 1 half an octave above it. */
function above(frequency: f64, edge: f64): f64 {
  if (frequency <= edge * Math.SQRT1_2) return 0;
  if (frequency >= edge * Math.SQRT2) return 1;
  const turn = Math.PI * (Math.log2(frequency / edge) + 0.5);
  return 0.5 - 0.5 * Math.cos(turn);
}
