import { AnalogDesign, bandPass, maxSections } from '../kit/analog-design';
import { clamp } from '../kit/clamp';
import { floatAt, setFloat } from '../kit/floats';
import { Gain } from '../kit/gain';
import { allocateFloats } from '../kit/memory';
import { Sections } from '../kit/sections';
import { CrossfadedEffect } from './crossfaded-effect';

const type = 0;
const mode = 1;
const order = 2;
const cutoff = 3;
const highCutoff = 4;
const ripple = 5;
const masterGain = 6;

/** The filter depends on all parameters before the gain. */
const designParameters = masterGain;

/** The time in which a new filter settles, in periods of its cutoff frequency or bandwidth. */
const settlingPeriods: f32 = 4;
const maxSettling: f32 = 0.08;

/**
 * Kind 15: Butterworth, Chebyshev and Bessel filters. Their sections can't ramp one by one, so a new filter is
 * crossfaded.
 */
export class ScientificFilter extends CrossfadedEffect {
  private sets: StaticArray<Sections> = new StaticArray<Sections>(2);
  private designs: StaticArray<AnalogDesign> = new StaticArray<AnalogDesign>(2);
  /** The parameters that each set was designed for. */
  private designedSettings: usize = allocateFloats(2 * designParameters);
  private level: Gain = new Gain();

  constructor(rate: f32, channels: i32) {
    super(rate, channels);
    for (let set = 0; set < 2; set++) {
      this.sets[set] = new Sections(maxSections);
      this.designs[set] = new AnalogDesign(rate, this.sets[set]);
    }
  }

  protected frameSize(): i32 {
    return 0;
  }

  settlingFrames(): i32 {
    const edge = clamp(this.setting(cutoff), 10, 20000);
    const width = abs(clamp(this.setting(highCutoff), 10, 20000) - edge);
    const seconds = settlingPeriods / (<i32>this.setting(mode) < bandPass ? edge : max<f32>(1, width));
    return <i32>(min(maxSettling, seconds) * this.rate);
  }

  isSetUp(set: i32): bool {
    for (let i = 0; i < designParameters; i++) {
      if (floatAt(this.designedSettings, set * designParameters + i) != this.setting(i)) return false;
    }
    return true;
  }

  restart(set: i32): void {
    for (let i = 0; i < designParameters; i++) {
      setFloat(this.designedSettings, set * designParameters + i, this.setting(i));
    }
    this.sets[set].clear();
    this.designs[set].design(
      this.setting(type),
      this.setting(mode),
      this.setting(order),
      clamp(this.setting(cutoff), 10, 20000),
      clamp(this.setting(highCutoff), 10, 20000),
      clamp(this.setting(ripple), 0.01, 6),
    );
  }

  run(set: i32, samples: usize, stride: usize, frames: i32): void {
    this.sets[set].process(samples, this.channels > 1 ? samples + stride : samples, frames);
  }

  tune(step: i32): void {
    this.level.rampToDecibels(clamp(this.value(masterGain), -50, 50), step);
  }

  render(samples: usize, stride: usize, frames: i32): void {
    super.render(samples, stride, frames);
    this.level.applyToChannels(samples, stride, this.channels, frames);
  }
}
