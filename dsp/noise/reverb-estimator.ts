import { clearFloats, floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { PercussionDetector } from './percussion-detector';

/** The first bin of each band, and the end of the last one. Bins that a short frame lacks are silent. */
const edges: StaticArray<i32> = [3, 9, 15, 21, 28, 37, 49, 66, 89, 120, 162, 218, 294, 396, 534, 720];
const bands = 15;

/**
 * A band is measured if the average power of its earlier sound exceeds `quietPower`, is at most `maxBelowTotal` dB
 * below that of all bands, and at most `maxBelowPeak` dB below its own peak.
 */
const quietPower: f32 = 1e-10;
const maxBelowTotal: f32 = 50;
const maxBelowPeak: f32 = 6;
/** The decay of that peak, in dB/s. */
const peakDecay: f32 = 20;

/** A band that has fallen less still sounds, and one that has fallen further was cut off, in dB. */
const minFall: f32 = 2;
const maxFall: f32 = 40;

/**
 * The first estimate of the fall, its lower and its upper limit, in dB. Lower: dry sound is damaged. Higher: more of
 * the tail stays.
 */
const initialFall: f32 = 10;
const minEstimate: f32 = 8;
const maxEstimate: f32 = 25;
/**
 * The steps of the estimate towards smaller and larger falls, in dB/s: a running quantile that one fall in nine
 * exceeds. Sound that never falls, such as rain, slowly counts as dry.
 */
const downwardSpeed: f32 = 9;
const upwardSpeed: f32 = 76;
const steadySpeed: f32 = 1.7;

/**
 * The mean level of the tail above the valleys between syllables or strokes, in dB, and its decrease per dB of the
 * fall.
 */
const tailOverValley: f32 = 9;
const decreasePerDecibel: f32 = 0.1;
/**
 * Drums decay by themselves, much like small rooms. So with percussion, the tail is estimated `percussionReduction` dB
 * lower: fully if its highest possible share is at most `smallRoomShare`, and not at all from `largerRoomShare` on.
 */
const percussionReduction: f32 = 5;
const smallRoomShare: f32 = 0.3;
const largerRoomShare: f32 = 0.5;

/**
 * Rain, strings and a piano are sustained: what could be their tail is nearly always their own sound. Dynamic sound
 * differs in any room, by one of two quantiles against the earlier sound, in dB: in speech, one band in fourteen rises
 * by more than `dynamicRise`, and under strokes, one in four falls by more than `dynamicDrop`.
 */
const sustainedRise: f32 = 6;
const dynamicRise: f32 = 7.5;
const maxRise: f32 = 9;
const sustainedDrop: f32 = 3;
const dynamicDrop: f32 = 4;
/** The steps of these running quantiles, in dB/s. */
const riseUpSpeed: f32 = 40;
const riseDownSpeed: f32 = 3.1;
const dropUpSpeed: f32 = 6;
const dropDownSpeed: f32 = 2;
/** The distance of a sustained sound's tail below the highest possible one, in dB. Lower: dry music is damaged. */
const sustainedReduction: f32 = 10;

/**
 * Estimates from a recording how much its room reverberates: after a syllable or a stroke, each band falls to the
 * level of the tail, and in a dry recording far below that.
 */
export class ReverbEstimator {
  /**
   * The running quantiles of the falls of bands, and of the rises and drops that tell dynamic from sustained sound, in
   * dB.
   */
  private fall: f32 = initialFall;
  private rise: f32 = sustainedRise;
  private drop: f32 = sustainedDrop;
  /** The decaying peak of each band's earlier sound, and the power of that in all bands at the last frame. */
  private peaks: usize = allocateFloats(bands);
  private total: f32 = 0;
  /** The power of each band at this frame. */
  private levels: usize = allocateFloats(bands);
  private percussion: PercussionDetector = new PercussionDetector(bands);

  restart(): void {
    this.fall = initialFall;
    this.rise = sustainedRise;
    this.drop = sustainedDrop;
    clearFloats(this.peaks, bands);
    this.total = 0;
    this.percussion.restart();
  }

  /**
   * Returns the power of the tail in a frame, as a share of `earlier`, the average power of the sound before it. At
   * most `maxShare`.
   */
  update(powers: usize, earlier: usize, seconds: f32, maxShare: f32): f32 {
    this.trackChanges(powers, earlier, seconds);
    const sustained = min(
      max<f32>(0, (dynamicRise - this.rise) / (dynamicRise - sustainedRise)),
      (dynamicDrop - this.drop) / (dynamicDrop - sustainedDrop),
    );
    const limit = maxShare * <f32>Math.pow(10, (-sustainedReduction * sustained) / 10);
    const smallRoomAmount = (largerRoomShare - maxShare) / (largerRoomShare - smallRoomShare);
    const reduction =
      percussionReduction *
      min<f32>(1, max<f32>(0, smallRoomAmount)) *
      this.percussion.update(this.levels, seconds);
    const tail: f32 = tailOverValley - (1 + decreasePerDecibel) * this.fall - reduction;
    return min(limit, <f32>Math.pow(10, tail / 10));
  }

  /** Updates the quantiles of the changes between the earlier sound and this frame. */
  private trackChanges(powers: usize, earlier: usize, seconds: f32): void {
    const peakFactor = <f32>Math.pow(10, (-peakDecay / 10) * seconds);
    const minPeakShare = <f32>Math.pow(10, -maxBelowPeak / 10);
    const minPower = max(quietPower, this.total * <f32>Math.pow(10, -maxBelowTotal / 10));
    this.total = 0;
    let fallChange: f32 = 0;
    let riseChange: f32 = 0;
    let dropChange: f32 = 0;
    for (let band = 0; band < bands; band++) {
      let power: f32 = 0;
      let before: f32 = 0;
      for (let bin = edges[band]; bin < edges[band + 1]; bin++) {
        power += floatAt(powers, bin);
        before += floatAt(earlier, bin);
      }
      setFloat(this.levels, band, power);
      this.total += before;
      const peak = max(before, peakFactor * floatAt(this.peaks, band));
      setFloat(this.peaks, band, peak);
      if (before < minPower || before < minPeakShare * peak) continue;
      const fall = <f32>(-10 * Math.log10(power / before + 1e-10));
      if (fall < minFall) fallChange += steadySpeed;
      else if (fall < maxFall) fallChange += fall > this.fall ? upwardSpeed : -downwardSpeed;
      riseChange += -fall > this.rise ? riseUpSpeed : -riseDownSpeed;
      dropChange += fall > this.drop ? dropUpSpeed : -dropDownSpeed;
    }
    const step = seconds / <f32>bands;
    this.fall = min(maxEstimate, max(minEstimate, this.fall + fallChange * step));
    this.rise = min(maxRise, max(sustainedRise, this.rise + riseChange * step));
    this.drop = min(dynamicDrop, max(sustainedDrop, this.drop + dropChange * step));
  }
}
