import { FilterDesign } from '../kit/filter-design';
import { Sections } from '../kit/sections';

/**
 * A row for each cabinet: its low cut, its bass resonance with a gain in dB, the dip above it, the presence peak, and
 * its high cut. Frequencies are in Hz.
 */
// biome-ignore format: a table
const cabinets: StaticArray<f32> = [
   85, 125, 3.0,  450, -3.0, 2800, 5.0, 5200, // Clean Combo 1x12
   75, 110, 4.5,  600, -4.0, 2300, 5.0, 4600, // Vintage Stack 4x12
   65,  95, 5.5,  500, -6.0, 3400, 5.5, 5400, // Modern Stack 4x12
   38,  70, 5.0,  800, -3.0, 1600, 2.5, 2800, // Bass Cabinet 1x15
  160, 240, 4.0,  700, -2.0, 3200, 6.0, 5600, // Practice Amp 1x8
  450, 950, 4.0, 1400, -3.0, 2200, 6.0, 3000, // Telephone Box
];
const columns: i32 = 8;
export const lastCabinet: i32 = 6;

/** The number of sections that `tuneCabinet` sets. */
export const cabinetSections: i32 = 6;

/** Simulates a guitar cabinet with a close microphone. Cabinet 0 is none. */
export function tuneCabinet(sections: Sections, design: FilterDesign, cabinet: i32, frames: i32): void {
  if (cabinet == 0) {
    for (let i = 0; i < cabinetSections; i++) sections.at(i).rampToBypass(frames);
    return;
  }
  const row = columns * (cabinet - 1);
  design.highpass(sections.at(0), cabinets[row], 0.9, frames);
  design.bell(sections.at(1), cabinets[row + 1], 1.4, cabinets[row + 2], frames);
  design.bell(sections.at(2), cabinets[row + 3], 0.8, cabinets[row + 4], frames);
  design.bell(sections.at(3), cabinets[row + 5], 1.2, cabinets[row + 6], frames);
  // The second section resonates slightly, like the break-up of a cone.
  design.lowpass(sections.at(4), cabinets[row + 7], 0.6, frames);
  design.lowpass(sections.at(5), cabinets[row + 7], 1.4, frames);
}
