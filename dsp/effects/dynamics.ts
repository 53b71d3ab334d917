import { clamp } from '../kit/clamp';
import { setFloat } from '../kit/floats';
import { Compressor } from '../levels/compressor';
import { StereoDetector } from '../levels/detector';
import { Expander } from '../levels/expander';
import { Gate } from '../levels/gate';
import { StereoEffect } from './stereo-effect';

const gateOn = 0;
const gateThreshold = 1;
const gateAttack = 2;
const gateRelease = 3;
const gateHold = 4;
const compressorOn = 5;
const threshold = 6;
const ratio = 7;
const knee = 8;
const expanderOn = 9;
const expanderThreshold = 10;
const expanderRatio = 11;
const limiterOn = 12;
const limiterThreshold = 13;
const attack = 14;
const release = 15;
const detection = 16;
const link = 17;
const makeup = 18;
const limiterRelease = 19;

const expanderKnee: f32 = 3;

/** Kind 32: a compressor, an expander and a gate with a common level detector, followed by a limiter. */
export class Dynamics extends StereoEffect {
  private detector: StereoDetector = new StereoDetector(this.rate);
  private compressor: Compressor = new Compressor(this.rate);
  private expander: Expander = new Expander(this.rate);
  private gate: Gate = new Gate(this.rate);
  /** Detects the level after the other processors. */
  private limiterDetector: StereoDetector = new StereoDetector(this.rate);
  private limiter: Compressor = new Compressor(this.rate);

  clear(): void {
    this.detector.restart();
    this.compressor.restart();
    this.expander.restart();
    this.gate.restart();
    this.limiterDetector.restart();
    this.limiter.restart();
  }

  tune(frames: i32): void {
    this.detector.set(this.switchAmount(detection), this.switchAmount(link));
    this.limiterDetector.set(0, this.switchAmount(link));
    this.tuneCompressor(frames);
    this.tuneExpander(frames);
    this.tuneGate(frames);
    this.tuneLimiter(frames);
  }

  protected renderStereo(left: usize, right: usize, frames: i32): void {
    this.detector.measure(left, right, frames);
    this.compressor.process(left, right, this.detector, frames);
    if (!this.expander.amount.isConstantAt(0)) this.expander.process(left, right, this.detector, frames);
    if (!this.gate.amount.isConstantAt(0)) this.gate.process(left, right, this.detector, frames);
    if (this.limiter.amount.isConstantAt(0)) return;
    this.limiterDetector.measure(left, right, frames);
    this.limiter.process(left, right, this.limiterDetector, frames);
  }

  /** Whether the gate is open, then the gain reduction of compressor, expander and limiter, in negative dB. */
  readout(out: usize): i32 {
    setFloat(out, 0, !this.isOn(gateOn) || this.gate.isOpen ? 1 : 0);
    setFloat(out, 1, this.isOn(compressorOn) ? -this.compressor.reduction.read() : 0);
    setFloat(out, 2, -this.expander.reduction.read());
    setFloat(out, 3, -this.limiter.reduction.read());
    return 4;
  }

  private tuneCompressor(frames: i32): void {
    this.compressor.curve.set(
      clamp(this.value(threshold), -60, 0),
      clamp(this.value(ratio), 1, 30),
      clamp(this.value(knee), 0, 24),
    );
    this.compressor.setTimes(clamp(this.value(attack), 0, 500), clamp(this.value(release), 0, 5000));
    this.compressor.makeup.rampTo(clamp(this.value(makeup), -30, 30), frames);
    this.compressor.amount.rampTo(this.switchAmount(compressorOn), frames);
  }

  private tuneExpander(frames: i32): void {
    if (this.expander.amount.isConstantAt(0)) this.expander.restart();
    this.expander.amount.rampTo(this.switchAmount(expanderOn), frames);
    this.expander.curve.set(
      clamp(this.value(expanderThreshold), -80, 0),
      clamp(this.value(expanderRatio), 1, 30),
      expanderKnee,
    );
    this.expander.setTimes(clamp(this.value(attack), 0, 500), clamp(this.value(release), 0, 5000));
  }

  private tuneGate(frames: i32): void {
    if (this.gate.amount.isConstantAt(0)) this.gate.restart();
    this.gate.amount.rampTo(this.switchAmount(gateOn), frames);
    this.gate.set(
      clamp(this.value(gateThreshold), -80, 0),
      clamp(this.value(gateAttack), 0, 100),
      clamp(this.value(gateRelease), 0, 2000),
      clamp(this.value(gateHold), 0, 1000),
    );
  }

  private tuneLimiter(frames: i32): void {
    if (this.limiter.amount.isConstantAt(0)) {
      this.limiterDetector.restart();
      this.limiter.restart();
    }
    this.limiter.amount.rampTo(this.switchAmount(limiterOn), frames);
    this.limiter.curve.setLimit(clamp(this.value(limiterThreshold), -30, 0));
    this.limiter.setTimes(0, clamp(this.value(limiterRelease), 0, 1000));
  }
}
