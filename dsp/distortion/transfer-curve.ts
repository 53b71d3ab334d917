import { floatAt } from '../kit/floats';
import { allocate } from '../kit/memory';

/** Each octave of the input is cut into so many equal steps, as the tables of drawn curves are. */
const stepsPerOctave: i32 = 128;
const octavesBelowOne: i32 = 20;
/** A signal at full scale that is driven by 48 dB still finds its place. */
const octavesAboveOne: i32 = 9;

/** How many levels there are, the lowest at 2^-20, and how many of them up to an amplitude of 1. */
export const allLevels: i32 = (octavesBelowOne + octavesAboveOne) * stepsPerOctave + 1;
export const plainLevels: i32 = octavesBelowOne * stepsPerOctave + 1;

/** In the bits of a sample, its octave and its step stand above these. */
const finerBits: u32 = 16;
const lowestLevel: u32 = (127 - octavesBelowOne) * stepsPerOctave;

/** For each level: the area under the curve in 64 bits, the output, and how it grows from there. */
const levelBytes: usize = 16;

/** The input amplitude of a level. */
export function levelInput(level: i32): f32 {
  return reinterpret<f32>((lowestLevel + level) << finerBits);
}

/** How one half-wave comes out, by its amplitude. */
export class TransferCurve {
  private levels: usize = allocate(<u32>allLevels * <u32>levelBytes);

  /** Takes a row with the output amplitude for every level, and joins them by straight lines. */
  draw(outputs: usize): void {
    let level = this.levels;
    let input = levelInput(0);
    let output = floatAt(outputs, 0);
    let area = 0.5 * <f64>input * <f64>output;
    for (let i = 0; i < allLevels; i++, level += levelBytes) {
      const nextInput = levelInput(i + 1);
      const nextOutput = i < allLevels - 1 ? floatAt(outputs, i + 1) : output;
      const width = nextInput - input;
      store<f64>(level, area);
      store<f32>(level, output, 8);
      store<f32>(level, (nextOutput - output) / width, 12);
      area += 0.5 * <f64>width * (<f64>output + <f64>nextOutput);
      input = nextInput;
      output = nextOutput;
    }
  }

  /** The output for an amplitude. */
  at(input: f32): f32 {
    const bits = reinterpret<u32>(input) >> finerBits;
    if (bits < lowestLevel) return (input * load<f32>(this.levels, 8)) / levelInput(0);
    const level = this.levels + <usize>min(bits - lowestLevel, allLevels - 1) * levelBytes;
    return load<f32>(level, 8) + load<f32>(level, 12) * (input - reinterpret<f32>(bits << finerBits));
  }

  /** The area under the curve from 0 to an amplitude. */
  areaTo(input: f32): f64 {
    const bits = reinterpret<u32>(input) >> finerBits;
    if (bits < lowestLevel) return 0.5 * <f64>input * <f64>this.at(input);
    const level = this.levels + <usize>min(bits - lowestLevel, allLevels - 1) * levelBytes;
    const rest = <f64>(input - reinterpret<f32>(bits << finerBits));
    return load<f64>(level) + rest * (<f64>load<f32>(level, 8) + 0.5 * rest * <f64>load<f32>(level, 12));
  }
}
