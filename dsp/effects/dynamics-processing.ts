import { clamp } from '../kit/clamp';
import { FilterDesign } from '../kit/filter-design';
import { copyFloats, pointerTo, setFloat } from '../kit/floats';
import { Gain } from '../kit/gain';
import { maxLookahead, toFrames } from '../kit/lookahead';
import { allocateFloats } from '../kit/memory';
import { maxLevelFrames } from '../levels/detector';
import { DrawnCurve } from '../levels/drawn-curve';
import { DrawnDynamics } from '../levels/drawn-dynamics';
import { CrossfadedEffect } from './crossfaded-effect';

const detection = 1;
const attack = 2;
const release = 3;
const lookahead = 4;
const link = 5;
const bandLimit = 6;
const lowCut = 7;
const highCut = 8;
const makeup = 9;

/** Kind 39: a compressor and expander with a drawn transfer curve, given as pairs of an input and an output level. */
export class DynamicsProcessing extends CrossfadedEffect {
  private design: FilterDesign;
  private curve: DrawnCurve = new DrawnCurve();
  private sets: StaticArray<DrawnDynamics> = new StaticArray<DrawnDynamics>(2);
  private level: Gain = new Gain();
  /** The second channel for mono sound: a copy. */
  private monoCopy: usize = allocateFloats(maxLevelFrames);

  constructor(rate: f32, channels: i32) {
    super(rate, channels);
    this.design = new FilterDesign(rate);
    for (let set = 0; set < 2; set++) this.sets[set] = new DrawnDynamics(rate, toFrames(maxLookahead, rate));
  }

  tune(frames: i32): void {
    const rampFrames = this.rampFrames;
    this.curve.advanceRamp(frames, rampFrames);
    this.level.rampToDecibels(clamp(this.value(makeup), -30, 30), frames);
    for (let set = 0; set < 2; set++) {
      const dynamics = this.sets[set];
      dynamics.detector.set(this.switchAmount(detection), this.switchAmount(link));
      dynamics.setTimes(clamp(this.value(attack), 0, 500), clamp(this.value(release), 0, 5000));
      const low = clamp(this.setting(lowCut), 20, 20000);
      const high = clamp(this.setting(highCut), 20, 20000);
      dynamics.setSidechainBand(this.design, this.isOn(bandLimit), low, high, rampFrames);
    }
  }

  render(samples: usize, stride: usize, frames: i32): void {
    super.render(samples, stride, frames);
    this.level.applyToChannels(samples, stride, this.channels, frames);
  }

  /** The detected level and the gain, in dB. */
  readout(out: usize): i32 {
    const active = this.sets[this.isSetUp(0) ? 0 : 1];
    setFloat(out, 0, active.detector.input.latest);
    setFloat(out, 1, active.gain + clamp(this.setting(makeup), -30, 30));
    return 2;
  }

  protected onTableChanged(_slot: i32): void {
    this.curve.setPoints(this.table(0), this.tableLength(0) >> 1);
  }

  protected frameSize(): i32 {
    return toFrames(clamp(this.setting(lookahead), 0, maxLookahead), this.rate);
  }

  isSetUp(set: i32): bool {
    return this.sets[set].lookahead == this.frameSize();
  }

  restart(set: i32): void {
    this.sets[set].restart(this.frameSize());
  }

  run(set: i32, samples: usize, stride: usize, frames: i32): void {
    for (; frames > 0; frames -= maxLevelFrames) {
      const count = min(frames, maxLevelFrames);
      if (this.channels == 1) copyFloats(this.monoCopy, samples, count);
      const right = this.channels == 1 ? this.monoCopy : samples + stride;
      this.sets[set].process(samples, right, this.curve, count);
      samples = pointerTo(samples, count);
    }
  }
}
