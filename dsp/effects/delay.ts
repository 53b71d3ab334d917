import { clamp } from '../kit/clamp';
import { CrossfadingTap, maxTapFrames } from '../kit/crossfading-tap';
import { DelayLine } from '../kit/delay-line';
import { addFloats, pointerTo } from '../kit/floats';
import { Gain } from '../kit/gain';
import { toFrames } from '../kit/lookahead';
import { allocateFloats } from '../kit/memory';
import { Effect } from './effect';

/** Both channels have a time, a mix and a switch for the polarity. */
const time = 0;
const mix = 1;
const invert = 2;
const channelParameters = 3;

const maxLead: f32 = 500;
const maxDelay: f32 = 2000;

/** Kind 60: mixes each channel with a delayed copy, or with an earlier one if the time is negative. */
export class Delay extends Effect {
  private left: DelayedChannel = new DelayedChannel(this.rate);
  private right: DelayedChannel = new DelayedChannel(this.rate);

  /** Negative times need latency. */
  latency(): i32 {
    return max(0, -min(this.frames(0), this.frames(1)));
  }

  private frames(channel: i32): i32 {
    const milliseconds = clamp(this.setting(channelParameters * channel + time), -maxLead, maxDelay);
    return milliseconds < 0 ? -toFrames(-milliseconds, this.rate) : toFrames(milliseconds, this.rate);
  }

  clear(): void {
    this.left.clear();
    this.right.clear();
  }

  tune(step: i32): void {
    this.tuneChannel(this.left, 0, step);
    this.tuneChannel(this.right, 1, step);
  }

  private tuneChannel(channel: DelayedChannel, index: i32, step: i32): void {
    const latency = this.latency();
    const first = channelParameters * index;
    const wetAmount = clamp(this.value(first + mix) / 100, 0, 1);
    channel.dryTap.setDelay(latency);
    channel.wetTap.setDelay(latency + this.frames(index));
    channel.dry.rampTo(1 - wetAmount, step);
    channel.wet.rampTo(wetAmount * (1 - 2 * clamp(this.value(first + invert), 0, 1)), step);
  }

  render(samples: usize, stride: usize, frames: i32): void {
    this.left.process(samples, frames);
    if (this.channels > 1) this.right.process(samples + stride, frames);
  }
}

class DelayedChannel {
  line: DelayLine;
  dryTap: CrossfadingTap;
  wetTap: CrossfadingTap;
  dry: Gain = new Gain();
  wet: Gain = new Gain();
  private copy: usize = allocateFloats(maxTapFrames);

  constructor(rate: f32) {
    this.line = new DelayLine(toFrames(maxLead + maxDelay, rate) + maxTapFrames);
    this.dryTap = new CrossfadingTap(rate);
    this.wetTap = new CrossfadingTap(rate);
  }

  clear(): void {
    this.line.clear();
    this.dryTap.clear();
    this.wetTap.clear();
  }

  process(samples: usize, frames: i32): void {
    while (frames > 0) {
      const count = min(frames, maxTapFrames);
      this.line.write(samples, count);
      this.dryTap.read(this.line, count, samples, count);
      this.wetTap.read(this.line, count, this.copy, count);
      this.dry.apply(samples, count);
      this.wet.apply(this.copy, count);
      addFloats(samples, this.copy, count);
      samples = pointerTo(samples, count);
      frames -= count;
    }
  }
}
