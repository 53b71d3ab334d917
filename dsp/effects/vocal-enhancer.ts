import { clamp } from '../kit/clamp';
import { FilterDesign } from '../kit/filter-design';
import { Sections } from '../kit/sections';
import { StereoEffect } from './stereo-effect';

const mode = 0;
const amount = 1;

/**
 * A row for each mode: the frequency in Hz and the gain in dB of a low shelf, of three bells and of a high shelf, at
 * the full amount. Both voices lose rumble and boxiness, and gain clarity and air. Music is attenuated in the range of
 * speech.
 */
// biome-ignore format: a table
const voicings: StaticArray<f32> = [
   55, -12, 260, -3.5, 1100, -1.0, 3400,  4.0,  9000, 3.0, // Male Voice
   95, -12, 420, -3.0, 1500, -1.0, 4300,  3.5, 10500, 3.0, // Female Voice
   90,   2, 350, -2.0, 1700, -4.5, 3400, -2.5,  9000, 1.5, // Music
];
const fields: i32 = 10;
const bells: i32 = 3;

/** Kind 92: a fixed voicing for a low voice, a high voice, or music under a voice. */
export class VocalEnhancer extends StereoEffect {
  private sections: Sections = new Sections(bells + 2);
  private design: FilterDesign;

  constructor(rate: f32, channels: i32) {
    super(rate, channels);
    this.design = new FilterDesign(rate);
  }

  clear(): void {
    this.sections.clear();
  }

  tune(_frames: i32): void {
    const frames = this.rampFrames;
    const strength = clamp(this.setting(amount) / 100, 0, 1);
    let field = fields * <i32>clamp(this.setting(mode), 0, 2);
    for (let i = 0; i < bells + 2; i++, field += 2) {
      const section = this.sections.at(i);
      const frequency = voicings[field];
      const gain = voicings[field + 1] * strength;
      if (i == 0) this.design.lowShelf(section, frequency, Math.SQRT1_2, gain, frames);
      else if (i <= bells) this.design.bell(section, frequency, 0.9, gain, frames);
      else this.design.highShelf(section, frequency, Math.SQRT1_2, gain, frames);
    }
  }

  protected renderStereo(left: usize, right: usize, frames: i32): void {
    this.sections.process(left, right, frames);
  }
}
