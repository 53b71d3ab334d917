import {
  diodeKnee,
  hardClip,
  linear,
  shapeOf,
  softSaturate,
  tubeWarmth,
  waveFold,
} from '../distortion/shapes';
import { levelCount, levelInput } from '../distortion/transfer-curve';
import { FilterDesign } from '../kit/filter-design';
import { setFloat } from '../kit/floats';
import { Sections } from '../kit/sections';

/** The shapes of both half-waves for each pedal. The first row is no pedal. */
// biome-ignore format: a table
const shapes: StaticArray<i32> = [
  linear, linear,
  tubeWarmth, tubeWarmth, // Clean Boost
  softSaturate, tubeWarmth, // Overdrive
  diodeKnee, diodeKnee, // Crunch
  hardClip, diodeKnee, // Fuzz
  diodeKnee, tubeWarmth, // High Gain
  waveFold, waveFold, // Folded
];

/**
 * For each pedal: the drive in dB at no and at full distortion, the output level, and the gains in dB of a low shelf
 * and of a mid boost before the distortion, which decide how tight it sounds.
 */
// biome-ignore format: a table
const settings: StaticArray<f32> = [
   0,  0, 1.00,   0, 0,
   0, 15, 0.90,   0, 0, // Clean Boost
   9, 33, 0.44,  -9, 4, // Overdrive
  12, 40, 0.45,  -6, 3, // Crunch
  22, 48, 0.40,  -3, 0, // Fuzz
  26, 52, 0.45, -12, 5, // High Gain
   3, 24, 0.65,   0, 0, // Folded
];
const columns: i32 = 5;
export const lastPedal: i32 = 6;

/** The number of sections that `tunePedal` sets. */
export const pedalSections: i32 = 2;

/** The drive in dB at a distortion from 0 to 1. */
export function pedalDrive(pedal: i32, distortion: f32): f32 {
  const minGain = settings[columns * pedal];
  return minGain + distortion * (settings[columns * pedal + 1] - minGain);
}

/** Writes the transfer curve of a half-wave: 0 is the upper one, 1 the lower one. */
export function writePedal(outputs: usize, pedal: i32, half: i32): void {
  const shape = shapes[2 * pedal + half];
  const level = settings[columns * pedal + 2];
  for (let i = 0; i < levelCount; i++) {
    setFloat(outputs, i, level * <f32>shapeOf(shape, <f64>levelInput(i)));
  }
}

export function tunePedal(sections: Sections, design: FilterDesign, pedal: i32, frames: i32): void {
  design.lowShelf(sections.at(0), 220, Math.SQRT1_2, settings[columns * pedal + 3], frames);
  design.bell(sections.at(1), 800, 0.6, settings[columns * pedal + 4], frames);
}
