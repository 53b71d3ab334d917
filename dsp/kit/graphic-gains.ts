import { powersToDecibels } from './decibels';
import { clearFloats, copyFloats, floatAt, pointerTo, setFloat, sumLanes } from './floats';
import { allocateFloats } from './memory';

/** Regularization: keeps neighbouring bells from compensating each other with large gains. */
const regularization: f32 = 0.005;
const maxIterations = 60;
/** The iteration ends once no gain changes by more than this, in dB. */
const tolerance: f32 = 0.001;

/**
 * Finds the gains with which the overlapping bells of a graphic equalizer add up to its sliders: a least squares fit by
 * coordinate descent. The graph of the effect does the same.
 */
export class GraphicGains {
  /** The number of bands that are far enough below half the sample rate to have a bell. */
  readonly bandCount: i32;
  /** The gains in dB. */
  readonly gains: usize;
  private sliders: usize;
  /** The residual at each centre, in dB. */
  private residual: usize;
  /** The distance of every centre from each bell. 1: the point with half the power of a large gain. */
  private distances: usize;
  /** The gain of each bell at every centre, in dB. */
  private levels: usize;
  private rowLength: i32;

  /**
   * `open`: the first and the last band are shelves, which begin half-way to their neighbours. Their gain is limited
   * to that of the highest slider, or a feedback loop could amplify the sound beyond their centres.
   */
  constructor(
    rate: f64,
    centers: usize,
    bands: i32,
    q: f64,
    private open: bool = false,
  ) {
    let bandCount = 0;
    while (bandCount < bands && <f64>floatAt(centers, bandCount) <= 0.46 * rate) bandCount++;
    this.bandCount = bandCount;
    const rowLength = (bandCount + 3) & ~3;
    this.rowLength = rowLength;
    this.gains = allocateFloats(bands);
    this.sliders = allocateFloats(bands);
    this.residual = allocateFloats(rowLength);
    this.levels = allocateFloats(bandCount * rowLength);
    this.distances = allocateFloats(bandCount * rowLength);
    for (let bell = 0; bell < bandCount; bell++) {
      const angle = (2 * Math.PI * floatAt(centers, bell)) / rate;
      const width = Math.sin(angle) / (2 * q);
      for (let i = 0; i < rowLength; i++) {
        const other = (2 * Math.PI * floatAt(centers, min(i, bandCount - 1))) / rate;
        let distance = (Math.cos(other) - Math.cos(angle)) / (width * Math.sin(other));
        if (open && bell == 0) distance = Math.tan(other / 2) / Math.tan(angle * Math.SQRT1_2);
        else if (open && bell == bandCount - 1)
          distance = Math.tan((angle * Math.SQRT1_2) / 2) / Math.tan(other / 2);
        setFloat(this.distances, bell * rowLength + i, i < bandCount ? <f32>(distance * distance) : 1e30);
      }
    }
  }

  /** Updates the gains if the sliders have moved. */
  update(sliders: usize): void {
    let hasChanged = false;
    let low: f32 = 0;
    let high: f32 = 0;
    for (let i = 0; i < this.bandCount; i++) {
      const slider = floatAt(sliders, i);
      hasChanged = hasChanged || slider != floatAt(this.sliders, i);
      low = min(low, slider);
      high = max(high, slider);
    }
    if (!hasChanged) return;
    copyFloats(this.sliders, sliders, this.bandCount);
    copyFloats(this.residual, sliders, this.bandCount);
    clearFloats(this.gains, this.bandCount);
    clearFloats(this.levels, this.bandCount * this.rowLength);
    low = max<f32>(-36, low - 6);
    const highestShelf = high;
    high = min<f32>(36, high + 6);
    for (let iteration = 0; iteration < maxIterations; iteration++) {
      let maxChange: f32 = 0;
      for (let bell = 0; bell < this.bandCount; bell++) {
        const gain = floatAt(this.gains, bell);
        const isShelf = this.open && (bell == 0 || bell == this.bandCount - 1);
        const limit = isShelf ? highestShelf : high;
        const newGain = min(limit, max(low, gain + this.gainStep(bell, gain)));
        maxChange = max(maxChange, abs(newGain - gain));
        this.setGain(bell, newGain);
      }
      if (maxChange <= tolerance) return;
    }
  }

  /** The least squares step for the gain of one bell, in dB. */
  private gainStep(bell: i32, gain: f32): f32 {
    const power = f32x4.splat(Mathf.pow(10, abs(gain) / 10));
    const distances = pointerTo(this.distances, bell * this.rowLength);
    let products = f32x4.splat(0);
    let weights = products;
    for (let i: usize = 0; i < pointerTo(0, this.rowLength); i += 16) {
      // The derivative of the level at each centre with respect to the gain.
      const slope = f32x4.div(power, f32x4.add(v128.load(distances + i), power));
      products = f32x4.add(products, f32x4.mul(slope, v128.load(this.residual + i)));
      weights = f32x4.add(weights, f32x4.mul(slope, slope));
    }
    return (sumLanes(products) - regularization * gain) / (sumLanes(weights) + regularization);
  }

  private setGain(bell: i32, gain: f32): void {
    const power = f32x4.splat(Mathf.pow(10, abs(gain) / 10));
    const sign = f32x4.splat(gain < 0 ? -1 : 1);
    const distances = pointerTo(this.distances, bell * this.rowLength);
    const levels = pointerTo(this.levels, bell * this.rowLength);
    for (let i: usize = 0; i < pointerTo(0, this.rowLength); i += 16) {
      const distance = v128.load(distances + i);
      const response = f32x4.div(f32x4.add(distance, power), f32x4.add(distance, f32x4.splat(1)));
      const level = f32x4.mul(sign, powersToDecibels(response));
      const residual = f32x4.add(v128.load(this.residual + i), v128.load(levels + i));
      v128.store(this.residual + i, f32x4.sub(residual, level));
      v128.store(levels + i, level);
    }
    setFloat(this.gains, bell, gain);
  }
}
