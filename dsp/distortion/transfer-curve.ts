import { floatAt } from '../kit/floats';
import { allocate } from '../kit/memory';

/** The number of steps per octave of the input, as in the tables of drawn curves. */
const stepsPerOctave: i32 = 128;
const octavesBelowOne: i32 = 20;
/** Enough for a signal at full scale with a drive of 48 dB. */
const octavesAboveOne: i32 = 9;

/** The number of levels, the lowest of which is 2^-20, and the number of those up to an amplitude of 1. */
export const levelCount: i32 = (octavesBelowOne + octavesAboveOne) * stepsPerOctave + 1;
export const levelCountToOne: i32 = octavesBelowOne * stepsPerOctave + 1;

/**
 * The exponent and the first bits of the mantissa of a sample are its octave and its step. The lower bits are ignored.
 */
const ignoredBits: u32 = 16;
const lowestLevel: u32 = (127 - octavesBelowOne) * stepsPerOctave;

/** The size of a level: the integral of the curve in 64 bits, the output and the slope. */
const levelBytes: usize = 16;

/** The input amplitude of a level. */
export function levelInput(level: i32): f32 {
  return reinterpret<f32>((lowestLevel + level) << ignoredBits);
}

/** The transfer curve of one half-wave: the output by the amplitude of the input. */
export class TransferCurve {
  private levels: usize = allocate(<u32>levelCount * <u32>levelBytes);

  /** Sets the output amplitude at every level. The curve is interpolated linearly. */
  setOutputs(outputs: usize): void {
    let level = this.levels;
    let input = levelInput(0);
    let output = floatAt(outputs, 0);
    let area = 0.5 * <f64>input * <f64>output;
    for (let i = 0; i < levelCount; i++, level += levelBytes) {
      const nextInput = levelInput(i + 1);
      const nextOutput = i < levelCount - 1 ? floatAt(outputs, i + 1) : output;
      const width = nextInput - input;
      store<f64>(level, area);
      store<f32>(level, output, 8);
      store<f32>(level, (nextOutput - output) / width, 12);
      area += 0.5 * <f64>width * (<f64>output + <f64>nextOutput);
      input = nextInput;
      output = nextOutput;
    }
  }

  /** Returns the output for an amplitude. */
  at(input: f32): f32 {
    const bits = reinterpret<u32>(input) >> ignoredBits;
    if (bits < lowestLevel) return (input * load<f32>(this.levels, 8)) / levelInput(0);
    const level = this.levels + <usize>min(bits - lowestLevel, levelCount - 1) * levelBytes;
    return load<f32>(level, 8) + load<f32>(level, 12) * (input - reinterpret<f32>(bits << ignoredBits));
  }

  /** Returns the integral of the curve from 0 to an amplitude. */
  integralTo(input: f32): f64 {
    const bits = reinterpret<u32>(input) >> ignoredBits;
    if (bits < lowestLevel) return 0.5 * <f64>input * <f64>this.at(input);
    const level = this.levels + <usize>min(bits - lowestLevel, levelCount - 1) * levelBytes;
    const distance = <f64>(input - reinterpret<f32>(bits << ignoredBits));
    return (
      load<f64>(level) + distance * (<f64>load<f32>(level, 8) + 0.5 * distance * <f64>load<f32>(level, 12))
    );
  }
}
