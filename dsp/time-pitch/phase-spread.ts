import { angleOf, cosineOf, sineOf, wrapAngle } from '../kit/angles';
import { clearFloats, floatAt, largestLane, pointerTo, setFloat } from '../kit/floats';
import { allocate, allocateFloats } from '../kit/memory';
import { spareBins } from './frames';
import { LoudestFirst } from './loudest-first';

/** Bins so much quieter than the loudest one, -90 dB, follow their own past. */
const faint: f32 = 1e-9;

/**
 * Finds by how much each bin of a spectrum has to turn when it is heard at another time than its own. A bin's phase
 * follows from its own past or from a neighbouring bin, whichever is louder: so tones go on evenly, while the partials
 * of an attack stay together. After Průša and Holighaus, "Phase vocoder done right" (2017).
 *
 * All channels turn alike, which keeps every sound at its place between them.
 */
export class PhaseSpread {
  /** The turn of each bin. */
  private turns: usize;
  /** The turn that a bin's past asks for, and how loud bin and past were together. */
  private pastTurns: usize;
  private pastPowers: usize;
  private powers: usize;
  /** Products of each bin with its past and with its lower neighbour, summed over the channels. */
  private pastRe: usize;
  private pastIm: usize;
  private stepRe: usize;
  private stepIm: usize;
  /** By how much the turns grow from bin to bin. */
  private steps: usize;
  private settled: usize;
  private queue: LoudestFirst;

  constructor(readonly bins: i32) {
    const row = bins + spareBins;
    this.turns = allocateFloats(row);
    this.pastTurns = allocateFloats(row);
    this.pastPowers = allocateFloats(row);
    this.powers = allocateFloats(row);
    this.pastRe = allocateFloats(row);
    this.pastIm = allocateFloats(row);
    // Their neighbours are read, too.
    this.stepRe = allocateFloats(row + 4) + 16;
    this.stepIm = allocateFloats(row + 4) + 16;
    this.steps = allocateFloats(row);
    this.settled = allocate(row);
    this.queue = new LoudestFirst(2 * row);
  }

  /** Gets ready for the channels of a new frame. */
  begin(): void {
    const row = this.bins + spareBins;
    clearFloats(this.powers, row);
    clearFloats(this.pastRe, row);
    clearFloats(this.pastIm, row);
    clearFloats(this.stepRe, row);
    clearFloats(this.stepIm, row);
  }

  /**
   * Takes one channel's spectra in: the one to turn, the one that was heard last, and that of the same sound as
   * long before the first one as it is now heard after the second.
   */
  add(re: usize, im: usize, heardRe: usize, heardIm: usize, beforeRe: usize, beforeIm: usize): void {
    const end = pointerTo(0, this.bins);
    for (let i: usize = 0; i < end; i += 16) {
      const a = v128.load(re + i);
      const b = v128.load(im + i);
      const power = f32x4.add(f32x4.mul(a, a), f32x4.mul(b, b));
      v128.store(this.powers + i, f32x4.add(v128.load(this.powers + i), power));
      addProduct(this.stepRe + i, this.stepIm + i, v128.load(re + i, 4), v128.load(im + i, 4), a, b);
      const c = v128.load(beforeRe + i);
      const d = v128.load(beforeIm + i);
      addProduct(this.pastRe + i, this.pastIm + i, v128.load(heardRe + i), v128.load(heardIm + i), c, d);
    }
  }

  /**
   * Settles the turns. `stretch` is how much further apart the parts of a sound are heard than they were; `lean`, from
   * bin to bin, is the angle of a sound in the middle of a frame whose window lies to one side. Where `bass` has turned
   * the same sound in frames twice as long, its turns hold.
   */
  settle(stretch: f32, lean: f32, bass: PhaseSpread | null): void {
    const leaning = f32x4.splat(lean);
    const end = pointerTo(0, this.bins);
    const excess = f32x4.splat(stretch - 1);
    let loudest = f32x4.splat(0);
    for (let i: usize = 0; i < end; i += 16) {
      const re = v128.load(this.pastRe + i);
      const im = v128.load(this.pastIm + i);
      const turn = f32x4.add(v128.load(this.turns + i), angleOf(re, im));
      v128.store(this.pastTurns + i, wrapAngle(turn));
      v128.store(this.pastPowers + i, f32x4.sqrt(f32x4.add(f32x4.mul(re, re), f32x4.mul(im, im))));
      const angle = angleOf(sumAround(this.stepRe + i), sumAround(this.stepIm + i));
      const step = wrapAngle(f32x4.add(angle, leaning));
      v128.store(this.steps + i, f32x4.mul(f32x4.mul(step, excess), withinWindow(step)));
      loudest = f32x4.max(loudest, v128.load(this.powers + i));
    }
    const given = bass ? this.takeOver(bass) : 0;
    this.spread(faint * largestLane(loudest), given);
  }

  /** Takes the turns that frames twice as long have for the same sound, and answers how many. */
  private takeOver(bass: PhaseSpread): i32 {
    const count = min(this.bins, bass.bins / 2);
    for (let bin = 0; bin < count; bin++) setFloat(this.turns, bin, floatAt(bass.turns, 2 * bin));
    return count;
  }

  /**
   * Lets the bins of an attack go back to their own phases, so that it sounds as it did: those that are much louder
   * than before, at least `rise` times. Between `beginAttack` and this, `compare` takes the channels in.
   */
  release(rise: f32): void {
    for (let bin = 0; bin < this.bins; bin++) {
      let past: f32 = 0;
      let now: f32 = 0;
      for (let near = max(0, bin - 2); near <= bin + 2; near++) {
        past += floatAt(this.pastPowers, near);
        now += floatAt(this.powers, near);
      }
      if (now > rise * past) setFloat(this.turns, bin, 0);
    }
  }

  /** Gets ready for the channels of an attack. */
  beginAttack(): void {
    clearFloats(this.powers, this.bins + spareBins);
    clearFloats(this.pastPowers, this.bins + spareBins);
  }

  /** Takes in how loud one channel was before the attack and is now, for `release`. */
  compare(pastRe: usize, pastIm: usize, re: usize, im: usize): void {
    addPowers(this.pastPowers, pastRe, pastIm, this.bins);
    addPowers(this.powers, re, im, this.bins);
  }

  /** Lets the phase run from the loudest places to the quieter ones, beyond the first `given` bins. */
  private spread(least: f32, given: i32): void {
    const bins = this.bins;
    const queue = this.queue;
    const turns = this.turns;
    const powers = this.powers;
    const settled = this.settled;
    const steps = this.steps;
    for (let bin = 0; bin < given; bin++) store<u8>(settled + bin, 1);
    if (given > 0) queue.put(given - 1, floatAt(powers, given - 1));
    for (let bin = given; bin < bins; bin++) {
      const isFaint = floatAt(powers, bin) <= least;
      store<u8>(settled + bin, isFaint);
      if (isFaint) setFloat(turns, bin, floatAt(this.pastTurns, bin));
      else queue.put(bin + bins, floatAt(this.pastPowers, bin));
    }
    for (let thing = queue.take(); thing >= 0; thing = queue.take()) {
      if (thing >= bins) {
        const bin = thing - bins;
        if (load<u8>(settled + bin)) continue;
        store<u8>(settled + bin, 1);
        setFloat(turns, bin, floatAt(this.pastTurns, bin));
        queue.put(bin, floatAt(powers, bin));
      } else {
        const turn = floatAt(turns, thing);
        if (thing + 1 < bins && !load<u8>(settled + thing + 1)) {
          store<u8>(settled + thing + 1, 1);
          setFloat(turns, thing + 1, turn + floatAt(steps, thing));
          queue.put(thing + 1, floatAt(powers, thing + 1));
        }
        if (thing > 0 && !load<u8>(settled + thing - 1)) {
          store<u8>(settled + thing - 1, 1);
          setFloat(turns, thing - 1, turn - floatAt(steps, thing - 1));
          queue.put(thing - 1, floatAt(powers, thing - 1));
        }
      }
    }
    for (let i: usize = 0, end = pointerTo(0, bins); i < end; i += 16) {
      v128.store(turns + i, wrapAngle(v128.load(turns + i)));
    }
  }

  /** Writes a channel's spectrum as it is heard. */
  turn(re: usize, im: usize, turnedRe: usize, turnedIm: usize): void {
    for (let i: usize = 0, end = pointerTo(0, this.bins); i < end; i += 16) {
      const angle = v128.load(this.turns + i);
      const cos = cosineOf(angle);
      const sin = sineOf(angle);
      const a = v128.load(re + i);
      const b = v128.load(im + i);
      v128.store(turnedRe + i, f32x4.sub(f32x4.mul(a, cos), f32x4.mul(b, sin)));
      v128.store(turnedIm + i, f32x4.add(f32x4.mul(a, sin), f32x4.mul(b, cos)));
    }
  }
}

/** The sums of four values with both their neighbours. */
function sumAround(values: usize): v128 {
  return f32x4.add(v128.load(values), f32x4.add(v128.load(values - 4), v128.load(values, 4)));
}

/**
 * A step from bin to bin tells when in the frame a sound lies. Near the frame's ends, where the window lets nothing
 * through, it tells of a tone's side lobes, which stay as they are.
 */
function withinWindow(step: v128): v128 {
  const inside = f32x4.sub(f32x4.splat(4.5), f32x4.mul(f32x4.abs(step), f32x4.splat(<f32>(5 / Math.PI))));
  return f32x4.min(f32x4.splat(1), f32x4.max(f32x4.splat(0), inside));
}

/** Adds the power of each bin to a row. */
export function addPowers(powers: usize, re: usize, im: usize, bins: i32): void {
  for (let i: usize = 0, end = pointerTo(0, bins); i < end; i += 16) {
    const a = v128.load(re + i);
    const b = v128.load(im + i);
    const power = f32x4.add(f32x4.mul(a, a), f32x4.mul(b, b));
    v128.store(powers + i, f32x4.add(v128.load(powers + i), power));
  }
}

/** Adds the product of a + bi with the conjugate of c + di. */
function addProduct(re: usize, im: usize, a: v128, b: v128, c: v128, d: v128): void {
  v128.store(re, f32x4.add(v128.load(re), f32x4.add(f32x4.mul(a, c), f32x4.mul(b, d))));
  v128.store(im, f32x4.add(v128.load(im), f32x4.sub(f32x4.mul(b, c), f32x4.mul(a, d))));
}
