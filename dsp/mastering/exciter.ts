import { LiveWaveshaper } from '../distortion/live-waveshaper';
import { diodeKnee, shapeOf, softSaturate, tubeWarmth } from '../distortion/shapes';
import { levelCount, levelInput } from '../distortion/transfer-curve';
import { decibelsToGain } from '../kit/decibels';
import { FilterDesign } from '../kit/filter-design';
import { addFloats, copyFloats, pointerTo, setFloat } from '../kit/floats';
import { Gain } from '../kit/gain';
import { History } from '../kit/history';
import { allocateFloats } from '../kit/memory';
import { Sections } from '../kit/sections';

/** The latency in frames. */
export const exciterLatency: i32 = 23;

/** A row for each mode: the lower limit of its band in Hz, its drive in dB, and the shapes of both half-waves. */
// biome-ignore format: a table
const modes: StaticArray<i32> = [
  3200, 24, diodeKnee,    diodeKnee,    // Retro: hard and bright
  1800, 18, softSaturate, softSaturate, // Tape: soft and broad
  2400, 20, tubeWarmth,   softSaturate, // Tube: uneven half-waves, which add even overtones
];
const columns: i32 = 4;
export const lastMode: i32 = 2;

/** Adds a saturated copy of the high frequencies. Its harmonics emphasize detail. */
export class Exciter {
  private shaper: LiveWaveshaper;
  private design: FilterDesign;
  private band: Sections = new Sections(1);
  private level: Gain = new Gain();
  private leftDelay: History;
  private rightDelay: History;
  private wet: usize;
  private mode: i32 = -1;
  private isBypassed: bool = true;

  /** `maxFrames` is the maximum number of frames per call. */
  constructor(
    rate: f32,
    private maxFrames: i32,
  ) {
    this.shaper = new LiveWaveshaper(rate, 2, exciterLatency);
    this.design = new FilterDesign(rate);
    this.leftDelay = new History(exciterLatency, maxFrames);
    this.rightDelay = new History(exciterLatency, maxFrames);
    this.wet = allocateFloats(2 * maxFrames);
  }

  clear(): void {
    this.shaper.clear();
    this.band.clear();
    this.leftDelay.clear();
    this.rightDelay.clear();
  }

  /**
   * Sets the amount from 0 to 1 after a ramp of `frames` frames. A new mode is crossfaded within `rampFrames` frames.
   */
  tune(mode: i32, amount: f32, frames: i32, rampFrames: i32): void {
    const row = columns * mode;
    const drive = decibelsToGain(<f32>modes[row + 1]);
    if (mode != this.mode) {
      this.mode = mode;
      for (let i = 0; i < levelCount; i++) {
        const input = <f64>levelInput(i);
        setFloat(this.shaper.upper, i, <f32>shapeOf(modes[row + 2], input) / drive);
        setFloat(this.shaper.lower, i, <f32>shapeOf(modes[row + 3], input) / drive);
      }
      this.shaper.updateCurves();
    }
    this.shaper.tune(drive, 0, rampFrames);
    this.design.highpass(this.band.at(0), modes[row], Math.SQRT1_2, rampFrames);
    this.level.rampTo(amount, frames);
    const isIdle = amount == 0 && frames == 0;
    if (this.isBypassed && !isIdle) {
      this.shaper.clear();
      this.band.clear();
    }
    this.isBypassed = isIdle;
  }

  /** Processes both channels in place. */
  process(left: usize, right: usize, frames: i32): void {
    const leftCopy = this.wet;
    const rightCopy = pointerTo(leftCopy, this.maxFrames);
    if (!this.isBypassed) {
      copyFloats(leftCopy, left, frames);
      copyFloats(rightCopy, right, frames);
      this.band.process(leftCopy, rightCopy, frames);
      this.shaper.process(leftCopy, pointerTo(0, this.maxFrames), frames);
      this.level.applyToChannels(leftCopy, pointerTo(0, this.maxFrames), 2, frames);
    }
    delay(this.leftDelay, left, frames);
    delay(this.rightDelay, right, frames);
    if (this.isBypassed) return;
    addFloats(left, leftCopy, frames);
    addFloats(right, rightCopy, frames);
  }
}

function delay(history: History, samples: usize, frames: i32): void {
  const latest = history.advance(frames);
  copyFloats(latest, samples, frames);
  copyFloats(samples, latest - pointerTo(0, exciterLatency), frames);
}
