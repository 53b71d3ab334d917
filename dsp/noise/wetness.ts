import { clearFloats, floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { Strokes } from './strokes';

/** The first bin of each band, and the end of the last one. Bins that a short frame lacks are silent. */
const edges: StaticArray<i32> = [3, 9, 15, 21, 28, 37, 49, 66, 89, 120, 162, 218, 294, 396, 534, 720];
const bands = 15;

/**
 * A band is measured while the average power of its earlier sound exceeds this, is at most so far below that of all
 * bands, and has decayed by at most so much from its peak, in dB.
 */
const quietPower: f32 = 1e-10;
const furthestBelow: f32 = 50;
const mostFaded: f32 = 6;
/** The decay of that peak, in dB/s. */
const peakDecay: f32 = 20;

/** A band that has fallen less still sounds, and one that has fallen further was cut off, in dB. */
const leastFall: f32 = 2;
const furthestFall: f32 = 40;

/**
 * The first estimate of the fall, its lower and its upper limit, in dB. Lower: dry sound is damaged. Higher: more of
 * the tail stays.
 */
const usualFall: f32 = 10;
const wettestFall: f32 = 8;
const driestFall: f32 = 25;
/**
 * The steps of the estimate towards smaller and larger falls, in dB/s: a running quantile that one fall in nine
 * exceeds. Sound that never falls, such as rain, slowly counts as dry.
 */
const wetterPace: f32 = 9;
const drierPace: f32 = 76;
const steadyPace: f32 = 1.7;

/** The mean level of a tail above such a valley, in dB, and its decrease per dB of the fall. */
const tailOverValley: f32 = 9;
const lessPerDecibel: f32 = 0.1;
/**
 * Drums decay by themselves, much like small rooms. So the tail between strokes is estimated lower by this, in dB, if
 * the highest possible share of the tail is at most that of small rooms. From the second share on, it is not.
 */
const lessBetweenStrokes: f32 = 5;
const shareOfSmallRooms: f32 = 0.3;
const shareOfLargerRooms: f32 = 0.5;

/**
 * Rain, strings and a piano flow: what could be their tail is nearly always their own sound. Lively sound differs in
 * any room, by one of two quantiles against the earlier sound, in dB: in speech, one band in fourteen rises by more
 * than `livelyRise`, and under strokes, one in four falls by more than `livelySink`.
 */
const flowingRise: f32 = 6;
const livelyRise: f32 = 7.5;
const highestRise: f32 = 9;
const flowingSink: f32 = 3;
const livelySink: f32 = 4;
/** The steps of these running quantiles, in dB/s. */
const riseUp: f32 = 40;
const riseDown: f32 = 3.1;
const sinkUp: f32 = 6;
const sinkDown: f32 = 2;
/** The distance of a flowing sound's tail below the highest possible one, in dB. Lower: dry music is damaged. */
const flowingBelow: f32 = 10;

/**
 * Estimates from a recording how much its room reverberates: after a syllable or a stroke, each band falls to the
 * level of the tail, and in a dry recording far below that.
 */
export class Wetness {
  /** The running quantiles of how far bands fall, and of the rises and falls that lively sound has, in dB. */
  private fall: f32 = usualFall;
  private rise: f32 = flowingRise;
  private sink: f32 = flowingSink;
  /** The decaying peak of each band's earlier sound, and the power of that in all bands at the last frame. */
  private peaks: usize = allocateFloats(bands);
  private total: f32 = 0;
  /** The power of each band at this frame. */
  private levels: usize = allocateFloats(bands);
  private strokes: Strokes = new Strokes(bands);

  restart(): void {
    this.fall = usualFall;
    this.rise = flowingRise;
    this.sink = flowingSink;
    clearFloats(this.peaks, bands);
    this.total = 0;
    this.strokes.restart();
  }

  /**
   * Returns the power of the tail in a frame, as a share of `earlier`, the average power of the sound before it. At
   * most `mostShare`.
   */
  follow(powers: usize, earlier: usize, seconds: f32, mostShare: f32): f32 {
    const fading = <f32>Math.pow(10, (-peakDecay / 10) * seconds);
    const recent = <f32>Math.pow(10, -mostFaded / 10);
    const least = max(quietPower, this.total * <f32>Math.pow(10, -furthestBelow / 10));
    this.total = 0;
    let fallChange: f32 = 0;
    let riseChange: f32 = 0;
    let sinkChange: f32 = 0;
    for (let band = 0; band < bands; band++) {
      let power: f32 = 0;
      let before: f32 = 0;
      for (let bin = edges[band]; bin < edges[band + 1]; bin++) {
        power += floatAt(powers, bin);
        before += floatAt(earlier, bin);
      }
      setFloat(this.levels, band, power);
      this.total += before;
      const peak = max(before, fading * floatAt(this.peaks, band));
      setFloat(this.peaks, band, peak);
      if (before < least || before < recent * peak) continue;
      const fall = <f32>(-10 * Math.log10(power / before + 1e-10));
      if (fall < leastFall) fallChange += steadyPace;
      else if (fall < furthestFall) fallChange += fall > this.fall ? drierPace : -wetterPace;
      riseChange += -fall > this.rise ? riseUp : -riseDown;
      sinkChange += fall > this.sink ? sinkUp : -sinkDown;
    }
    const step = seconds / <f32>bands;
    this.fall = min(driestFall, max(wettestFall, this.fall + fallChange * step));
    this.rise = min(highestRise, max(flowingRise, this.rise + riseChange * step));
    this.sink = min(livelySink, max(flowingSink, this.sink + sinkChange * step));
    const flowing = min(
      max<f32>(0, (livelyRise - this.rise) / (livelyRise - flowingRise)),
      (livelySink - this.sink) / (livelySink - flowingSink),
    );
    const most = mostShare * <f32>Math.pow(10, (-flowingBelow * flowing) / 10);
    const smallness = (shareOfLargerRooms - mostShare) / (shareOfLargerRooms - shareOfSmallRooms);
    const less =
      lessBetweenStrokes * min<f32>(1, max<f32>(0, smallness)) * this.strokes.follow(this.levels, seconds);
    const tail: f32 = tailOverValley - (1 + lessPerDecibel) * this.fall - less;
    return min(most, <f32>Math.pow(10, tail / 10));
  }
}
