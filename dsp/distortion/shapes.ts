import { floatAt, setFloat } from '../kit/floats';
import { levelCount, levelCountToOne, levelInput } from './transfer-curve';

export const linear: i32 = 0;
export const softSaturate: i32 = 1;
export const hardClip: i32 = 2;
export const tubeWarmth: i32 = 3;
export const diodeKnee: i32 = 4;
export const waveFold: i32 = 5;
const cutOff: i32 = 6;
export const drawnCurve: i32 = 7;

/** Returns the output of a shape for an amplitude. The editor draws its curves by the same formulas. */
export function shapeOf(shape: i32, input: f64): f64 {
  switch (shape) {
    case softSaturate:
      return input < 3 ? (input * (27 + input * input)) / (27 + 9 * input * input) : 1;
    case hardClip:
      return min(input, 1);
    case tubeWarmth:
      return 1 - 1 / (1 + input * (1 + input * (0.5 + input / 6)));
    case diodeKnee:
      return input / Math.sqrt(Math.sqrt(1 + input * input * input * input));
    case waveFold:
      return Math.sin((input * Math.PI) / 2) / (Math.PI / 2);
    case cutOff:
      return 0;
    default:
      return input;
  }
}

/**
 * Writes the output at every level, blended with a soft saturation by `smoothing`. A drawn curve is a table of the
 * outputs up to an amplitude of 1, and constant above.
 */
export function writeShape(outputs: usize, shape: i32, smoothing: f64, drawn: usize, drawnLevels: i32): void {
  const usable = drawnLevels >= levelCountToOne;
  for (let i = 0; i < levelCount; i++) {
    const input = <f64>levelInput(i);
    let output = input;
    if (shape != drawnCurve) output = shapeOf(shape, input);
    else if (usable) output = floatAt(drawn, min(i, levelCountToOne - 1));
    if (smoothing > 0) output += smoothing * (shapeOf(softSaturate, input) - output);
    setFloat(outputs, i, <f32>output);
  }
}
