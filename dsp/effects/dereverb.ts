import { DelayLine } from '../kit/delay-line';
import { floatAt, pointerTo } from '../kit/floats';
import { Gain } from '../kit/gain';
import { OverlapAdd } from '../kit/overlap-add';
import { ReverbTail } from '../noise/reverb-tail';
import { SpectralGate } from '../noise/spectral-gate';
import { NoiseEffect } from './noise-effect';

const amount = 0;
const focus = 1;
const gain = 2;
const decay = 3;
const autoGain = 4;

/** The latency in samples, and the longest frame in seconds. Longer ones would blur syllables. */
const totalLatency = 2048;
const maxFrameSeconds: f32 = 0.07;
const fullDepth: f32 = 30;
/** The time in which a gain falls by 60 dB, in seconds: up to half of the amount, and at the full amount. */
const slowClosing: f32 = 0.05;
const fastClosing: f32 = 0.03;
/**
 * The range above the tail over which a bin opens, in dB. A held note, whose tail is at most a fifth of it, is nearly
 * open.
 */
const transition: f32 = 8;

/** Auto Gain averages over these seconds, ignores quieter sound than this power, and adds at most 12 dB. */
const levelSeconds: f32 = 2;
const quietPower: f64 = 1e-5;
const maxGain: f64 = 4;

/**
 * Kind 133: attenuates late reverberation, by 30 dB at the full amount. Auto Gain compensates the loss of level.
 */
export class DeReverb extends NoiseEffect {
  private tails: StaticArray<ReverbTail>;
  /** Delay the output of short frames, so that the latency is constant. */
  private lines: StaticArray<DelayLine>;
  private output: Gain = new Gain();
  /** The average power of the last seconds, before and after the reduction. */
  private inputPower: f64 = quietPower;
  private outputPower: f64 = quietPower;
  private autoGainFactor: f32 = 1;

  constructor(rate: f32, channels: i32) {
    super(rate, channels, totalLatency / 4, totalLatency);
    this.tails = new StaticArray<ReverbTail>(2 * channels);
    this.lines = new StaticArray<DelayLine>(channels);
    for (let state = 0; state < 2 * channels; state++)
      this.tails[state] = new ReverbTail(totalLatency / 2 + 1);
    for (let channel = 0; channel < channels; channel++) this.lines[channel] = new DelayLine(totalLatency);
  }

  protected frameSize(): i32 {
    let size = totalLatency;
    while (size > totalLatency / 4 && <f32>size > maxFrameSeconds * this.rate) size /= 2;
    return size;
  }

  latency(): i32 {
    return totalLatency;
  }

  clear(): void {
    super.clear();
    for (let channel = 0; channel < this.channels; channel++) this.lines[channel].clear();
  }

  protected restartFrames(frames: OverlapAdd): void {
    super.restartFrames(frames);
    for (let channel = 0; channel < this.channels; channel++)
      this.tails[frames.firstState + channel].restart();
    this.inputPower = quietPower;
    this.outputPower = quietPower;
  }

  tune(frames: i32): void {
    this.output.rampToDecibels((1 - this.value(autoGain)) * this.value(gain), frames);
  }

  /** Does nothing: no reverb tail precedes the first frame. */
  previewSpectra(_frames: OverlapAdd, _channel: i32): void {}

  protected estimateNoise(frames: OverlapAdd, channel: i32): void {
    const seconds = <f32>frames.hop / this.rate;
    const tail = this.tails[frames.firstState + channel];
    tail.update(this.powers, frames.bins, seconds, this.value(decay) / 1000, this.noise);
  }

  protected setGate(gate: SpectralGate, frames: OverlapAdd): void {
    gate.depth = (this.value(amount) / 100) * fullDepth;
    // In the upper half of the amount, gains also fall faster.
    const closingAmount = max<f32>(0, this.value(amount) / 50 - 1);
    gate.maxClosing = this.closingStep(frames, slowClosing + closingAmount * (fastClosing - slowClosing));
    gate.threshold = 0;
    gate.transition = transition;
    gate.setRange(<i32>this.setting(focus), this.rate / <f32>frames.size);
  }

  protected makeupGain(gate: SpectralGate, frames: OverlapAdd, channel: i32): f32 {
    if (!this.isOn(autoGain)) return 1;
    if (channel == 0) {
      this.autoGainFactor = <f32>Math.sqrt(min(maxGain * maxGain, this.inputPower / this.outputPower));
      const kept = Math.exp(-(<f64>frames.hop) / (levelSeconds * this.rate));
      this.inputPower = quietPower + kept * (this.inputPower - quietPower);
      this.outputPower = quietPower + kept * (this.outputPower - quietPower);
    }
    for (let bin = 0; bin < frames.bins; bin++) {
      const power = floatAt(this.powers, bin);
      const factor = floatAt(gate.gains, bin);
      this.inputPower += power;
      this.outputPower += power * factor * factor;
    }
    return this.autoGainFactor;
  }

  render(samples: usize, stride: usize, frames: i32): void {
    super.render(samples, stride, frames);
    this.delayOutput(samples, stride, frames);
    this.output.applyToChannels(samples, stride, this.channels, frames);
  }

  private delayOutput(samples: usize, stride: usize, frames: i32): void {
    const frameSize = this.frameSize();
    const remainingDelay = totalLatency - frameSize;
    if (remainingDelay == 0) return;
    for (let done = 0; done < frames; ) {
      const count = min(frameSize, frames - done);
      for (let channel = 0; channel < this.channels; channel++) {
        const sound = pointerTo(samples + <usize>channel * stride, done);
        const line = this.lines[channel];
        line.write(sound, count);
        line.read(sound, remainingDelay + count, count);
      }
      done += count;
    }
  }
}
