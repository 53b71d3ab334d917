import { BandSplitter } from '../kit/band-splitter';
import { clamp } from '../kit/clamp';
import { decibelsToGain } from '../kit/decibels';
import { addFloats, copyFloats, setFloat } from '../kit/floats';
import { Gain } from '../kit/gain';
import { lookaheadFrames } from '../kit/lookahead';
import { Compressor } from '../levels/compressor';
import { StereoDetector } from '../levels/detector';
import { LiveLimiter } from '../limiter/live-limiter';
import { StereoEffect } from './stereo-effect';

const bands = 4;

/** The parameters of each band, in order. */
const firstBand = 3;
const perBand = 7;
const threshold = 0;
const gain = 1;
const ratio = 2;
const attack = 3;
const release = 4;
const solo = 5;
const bypass = 6;

const outputGain = 31;
const limiterOn = 32;
const limiterThreshold = 33;
const limiterMargin = 34;
const limiterRelease = 35;
const brickwall = 36;
const link = 37;
const limiterAttack = 38;

const knee: f32 = 6;
const maxAttack: f32 = 50;
/** Replaces the ceiling without a brick wall limiter. */
const noCeiling: f32 = 1e6;

/**
 * Kind 33: four bands, each with a compressor of its own, and a limiter for their sum.
 *
 * Peaks above the limiter's threshold are limited, and make-up gain raises them to the margin. A margin below the
 * threshold is the ceiling itself, without make-up gain.
 */
export class MultibandCompressor extends StereoEffect {
  private splitter: BandSplitter;
  private bands: StaticArray<Band> = new StaticArray<Band>(bands);
  private level: Gain = new Gain();
  /** Without a brick wall, there is a limiter without lookahead. */
  private softDetector: StereoDetector;
  private softLimiter: Compressor;
  private brickwallLimiter: LiveLimiter;

  constructor(rate: f32, channels: i32) {
    super(rate, channels);
    this.splitter = new BandSplitter(rate, bands);
    this.softDetector = new StereoDetector(rate);
    this.softLimiter = new Compressor(rate);
    this.brickwallLimiter = new LiveLimiter(rate, 2, maxAttack);
    for (let i = 0; i < bands; i++) this.bands[i] = new Band(rate);
  }

  latency(): i32 {
    const hasBrickwall = this.isOn(limiterOn) && this.isOn(brickwall);
    return hasBrickwall ? lookaheadFrames(this.setting(limiterAttack), this.rate, maxAttack) : 0;
  }

  clear(): void {
    this.splitter.clear();
    for (let i = 0; i < bands; i++) {
      this.bands[i].detector.restart();
      this.bands[i].compressor.restart();
    }
    this.softDetector.restart();
    this.softLimiter.restart();
    this.brickwallLimiter.clear();
  }

  tune(frames: i32): void {
    const rampFrames = this.rampFrames;
    for (let edge = 0; edge < bands - 1; edge++) {
      this.splitter.setCrossover(edge, clamp(this.setting(edge), 20, 20000), rampFrames);
    }
    let soloed = false;
    for (let i = 0; i < bands; i++) soloed = soloed || this.isOn(firstBand + i * perBand + solo);
    for (let i = 0; i < bands; i++) {
      this.tuneBand(this.bands[i], firstBand + i * perBand, frames);
      const isAudible = !soloed || this.isOn(firstBand + i * perBand + solo);
      this.bands[i].soloGain.rampTo(isAudible ? 1 : 0, rampFrames);
    }
    this.tuneLimiter(frames);
  }

  protected renderStereo(left: usize, right: usize, frames: i32): void {
    this.splitter.split(left, right, frames);
    for (let i = 0; i < bands; i++) {
      const band = this.bands[i];
      const bandLeft = this.splitter.left(i);
      const bandRight = this.splitter.right(i);
      band.detector.measure(bandLeft, bandRight, frames);
      band.compressor.process(bandLeft, bandRight, band.detector, frames);
      band.soloGain.applyToChannels(bandLeft, bandRight - bandLeft, 2, frames);
      if (i == 0) {
        copyFloats(left, bandLeft, frames);
        copyFloats(right, bandRight, frames);
      } else {
        addFloats(left, bandLeft, frames);
        addFloats(right, bandRight, frames);
      }
    }
    this.level.applyToChannels(left, right - left, 2, frames);
    if (!this.softLimiter.amount.isConstantAt(0)) {
      this.softDetector.measure(left, right, frames);
      this.softLimiter.process(left, right, this.softDetector, frames);
    }
    this.brickwallLimiter.process(left, right - left, frames);
  }

  /** The input level of each band and its gain reduction, in negative dB. Dialogs expect nine values. */
  readout(out: usize): i32 {
    for (let i = 0; i < bands; i++) {
      setFloat(out, 2 * i, this.bands[i].detector.input.read());
      setFloat(out, 2 * i + 1, -this.bands[i].compressor.reduction.read());
    }
    setFloat(out, 2 * bands, 0);
    return 2 * bands + 1;
  }

  private tuneBand(band: Band, first: i32, frames: i32): void {
    const amount: f32 = 1 - this.switchAmount(first + bypass);
    const compressor = band.compressor;
    compressor.curve.set(
      clamp(this.value(first + threshold), -60, 0),
      clamp(this.value(first + ratio), 1, 30),
      knee,
    );
    compressor.setTimes(
      clamp(this.value(first + attack), 0, 500),
      clamp(this.value(first + release), 0, 5000),
    );
    compressor.amount.rampTo(amount, frames);
    compressor.makeup.rampTo(amount * clamp(this.value(first + gain), -18, 18), frames);
    band.detector.set(0, this.switchAmount(link));
  }

  private tuneLimiter(frames: i32): void {
    const on = this.switchAmount(limiterOn);
    const soft: f32 = on * (1 - this.switchAmount(brickwall));
    const margin = clamp(this.value(limiterMargin), -30, 0);
    const makeup = max<f32>(0, margin - clamp(this.value(limiterThreshold), -30, 0));
    this.level.rampToDecibels(clamp(this.value(outputGain), -18, 18) + on * makeup, frames);
    if (this.softLimiter.amount.isConstantAt(0)) {
      this.softDetector.restart();
      this.softLimiter.restart();
    }
    const release = clamp(this.value(limiterRelease), 10, 1000);
    this.softLimiter.amount.rampTo(soft, frames);
    this.softLimiter.curve.setLimit(margin);
    this.softLimiter.setTimes(clamp(this.value(limiterAttack), 0, maxAttack), release);
    this.softDetector.set(0, this.switchAmount(link));
    const hasBrickwall = this.isOn(limiterOn) && this.isOn(brickwall);
    this.brickwallLimiter.set(this.latency(), this.isOn(link), false);
    this.brickwallLimiter.rampTo(1, hasBrickwall ? decibelsToGain(margin) : noCeiling, release, frames);
  }
}

class Band {
  readonly detector: StereoDetector;
  readonly compressor: Compressor;
  /** 0 while other bands are soloed. */
  readonly soloGain: Gain = new Gain();

  constructor(rate: f32) {
    this.detector = new StereoDetector(rate);
    this.compressor = new Compressor(rate);
  }
}
