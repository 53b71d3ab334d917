import { shapeOf } from '../distortion/shapes';
import { allLevels, levelInput } from '../distortion/transfer-curve';
import { FilterDesign } from '../kit/filter-design';
import { setFloat } from '../kit/floats';
import { Sections } from '../kit/sections';

/**
 * A row for each pedal: the shapes of the upper and the lower half-wave, the drive in dB at no and at full distortion,
 * the level of what is bent, and by how many dB the lows are cut and the middle is lifted before.
 */
// biome-ignore format: a table
const pedals: StaticArray<f32> = [
  3, 3,  0, 15, 0.90,   0, 0, // Clean Boost
  1, 3,  9, 33, 0.44,  -9, 4, // Overdrive
  4, 4, 12, 40, 0.45,  -6, 3, // Crunch
  2, 4, 22, 48, 0.40,  -3, 0, // Fuzz
  4, 3, 26, 52, 0.45, -12, 5, // High Gain
  5, 5,  3, 24, 0.65,   0, 0, // Folded
];
const fields: i32 = 7;
export const lastPedal: i32 = 5;

/** How many sections `tunePedal` takes. */
export const pedalSections: i32 = 2;

/** Stands for no pedal: sound passes as it is. */
export const noPedal: i32 = -1;

/** The drive in dB at a distortion from 0 to 1. */
export function pedalDrive(pedal: i32, distortion: f32): f32 {
  if (pedal == noPedal) return 0;
  const least = pedals[fields * pedal + 2];
  return least + distortion * (pedals[fields * pedal + 3] - least);
}

/** Writes what becomes of every level in a half-wave: 0 is the upper one. */
export function writePedal(targets: usize, pedal: i32, half: i32): void {
  const shape = pedal == noPedal ? 0 : <i32>pedals[fields * pedal + half];
  const level = pedal == noPedal ? <f32>1 : pedals[fields * pedal + 4];
  for (let i = 0; i < allLevels; i++) {
    setFloat(targets, i, level * <f32>shapeOf(shape, <f64>levelInput(i)));
  }
}

/** Sets the tone before the distortion, which decides how tight it sounds. */
export function tunePedal(sections: Sections, design: FilterDesign, pedal: i32, frames: i32): void {
  if (pedal == noPedal) {
    sections.at(0).glideToRest(frames);
    sections.at(1).glideToRest(frames);
    return;
  }
  design.lowShelf(sections.at(0), 220, Math.SQRT1_2, pedals[fields * pedal + 5], frames);
  design.bell(sections.at(1), 800, 0.6, pedals[fields * pedal + 6], frames);
}
