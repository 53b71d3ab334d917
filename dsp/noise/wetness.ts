import { clearFloats, floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { Strokes } from './strokes';

/** The first bin of each band, and the one after the last. Those that a short frame lacks are silent. */
const edges: StaticArray<i32> = [3, 9, 15, 21, 28, 37, 49, 66, 89, 120, 162, 218, 294, 396, 534, 720];
const bands = 15;

/**
 * A band tells of the room while what it left there is louder than this power, no further below that of all bands than
 * this, and has not faded by much yet, in dB.
 */
const quietPower: f32 = 1e-10;
const furthestBelow: f32 = 50;
const mostFaded: f32 = 6;
/** How fast the measure for that fades itself, in dB a second. */
const forgetting: f32 = 20;

/** A sound that has fallen less still goes on, and one that has fallen further was cut off, in dB. */
const leastFall: f32 = 2;
const furthestFall: f32 = 40;

/** What is taken for granted until the recording tells, and the least and the most that it can tell, in dB. */
const usualFall: f32 = 10;
const wettestFall: f32 = 8;
const driestFall: f32 = 25;
/**
 * How fast the estimate goes to a smaller and to a larger fall, in dB a second: one in nine lies beyond it. What never
 * falls, such as rain, has no tail to find either, and slowly counts as dry.
 */
const wetterPace: f32 = 9;
const drierPace: f32 = 76;
const steadyPace: f32 = 1.7;

/** So much louder than in such a valley is a tail on average, in dB, and so much less for each dB that it is deep. */
const tailOverValley: f32 = 9;
const lessPerDecibel: f32 = 0.1;
/**
 * Drums fade by themselves, much as small rooms do. So much less of what lies between strokes is a tail, in dB, where the
 * room can have the first share at most, and as much as between syllables from the second on.
 */
const lessBetweenStrokes: f32 = 5;
const shareOfSmallRooms: f32 = 0.3;
const shareOfLargerRooms: f32 = 0.5;

/**
 * Rain, strings and a piano flow on, and what could be their tail is nearly always their own sound. Lively sound is told
 * from them in any room: in speech, one band in fourteen stands out by more than `livelyRise` above the sound before,
 * and under strokes, one in four has fallen from it by more than `livelySink`, in dB.
 */
const flowingRise: f32 = 6;
const livelyRise: f32 = 7.5;
const highestRise: f32 = 9;
const flowingSink: f32 = 3;
const livelySink: f32 = 4;
/** How fast these estimates go up and down, in dB a second. */
const riseUp: f32 = 40;
const riseDown: f32 = 3.1;
const sinkUp: f32 = 6;
const sinkDown: f32 = 2;
/** By how many dB the tail of what flows on stays below the loudest that the room could have. */
const flowingBelow: f32 = 10;

/**
 * How much of its sound a room gives back, told by the recording itself: just after a syllable or a stroke, each band
 * falls to what rings on there, and in a dry recording far below that.
 */
export class Wetness {
  /** How far bands fall from the level of the sound before, and what tells whether that is lively. */
  private fall: f32 = usualFall;
  private rise: f32 = flowingRise;
  private sink: f32 = flowingSink;
  /** The most that each band had left in the room lately, and what all of them had at the last frame. */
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
   * Takes in a frame, with the average power of the sound before it, and returns the share of that which rings on: at
   * most `mostShare`.
   */
  follow(powers: usize, remembered: usize, seconds: f32, mostShare: f32): f32 {
    const fading = <f32>Math.pow(10, (-forgetting / 10) * seconds);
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
        before += floatAt(remembered, bin);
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
