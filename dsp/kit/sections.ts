import { pointerTo } from './floats';
import { allocateSmall } from './memory';

const silence = f64x2.splat(0);
/** Smaller states become 0, or they would decay to denormals, which are slow to compute with. */
const inaudible = f64x2.splat(1e-60);

/** Frames that a section processes at a time, each 16 bytes long. */
const piece = 256;

const innerFromInner: usize = 0;
const innerFromOuter: usize = 8;
const outerFromOuter: usize = 16;
const outputFromInput: usize = 24;
const outputFromInner: usize = 32;
const outputFromOuter: usize = 40;
const factorBytes: u32 = 48;

/**
 * A second-order filter for two channels, in 64 bits. `filter-design.ts` sets its coefficients.
 *
 * It is a state-variable filter with trapezoidal integrators, as A. Simper and V. Zavalishin describe it. Without
 * input, the energy of its state never grows, even while its coefficients change: it can glide from any filter to any
 * other.
 */
export class Section {
  private inner: v128 = silence;
  private outer: v128 = silence;
  /** The coefficients of the next state and the output, and their change per frame. */
  private factors: usize = allocateSmall(factorBytes);
  private slopes: usize = allocateSmall(factorBytes);
  private gliding: bool = false;
  private returning: bool = false;
  /** Bypassed. When it resumes, its state is that of a constant input. */
  resting: bool = true;

  constructor() {
    this.glideTo(1, 1, 1, 0, 0, 0);
  }

  clear(): void {
    this.inner = silence;
    this.outer = silence;
    this.returning = false;
  }

  /**
   * Glides to another filter within `frames` frames, or changes at once if that is 0. `edge` is its prewarped
   * frequency, tan(pi frequency / rate). With s normalized to that, its analog response is high + (band s + low) /
   * (s^2 + damping s + 1).
   */
  glideTo(edge: f64, damping: f64, high: f64, band: f64, low: f64, frames: i32): void {
    const share = 1 / (1 + edge * (edge + damping));
    const turn = edge * share;
    const lift = edge * turn;
    // The coefficients of the state can jump while it isn't heard.
    const stateFrames = this.resting ? 0 : frames;
    this.aim(innerFromInner, 2 * share - 1, stateFrames);
    this.aim(innerFromOuter, 2 * turn, stateFrames);
    this.aim(outerFromOuter, 2 * lift, stateFrames);
    const direct = band * turn + low * lift;
    this.mixTo(high + direct, band * share + low * turn, low - direct, frames);
  }

  /** Glides to a bypass within `frames` frames, or changes at once if that is 0. */
  glideToRest(frames: i32): void {
    memory.fill(this.slopes, 0, factorBytes);
    this.mixTo(1, 0, 0, frames);
  }

  private mixTo(input: f64, inner: f64, outer: f64, frames: i32): void {
    const passesAll = input == 1 && inner == 0 && outer == 0;
    const atOnce = frames == 0 || (this.resting && passesAll);
    if (this.resting && !atOnce) this.returning = true;
    this.resting = passesAll && atOnce;
    this.gliding = !atOnce;
    this.aim(outputFromInput, input, frames);
    this.aim(outputFromInner, inner, frames);
    this.aim(outputFromOuter, outer, frames);
  }

  private aim(factor: usize, target: f64, frames: i32): void {
    const place = this.factors + factor;
    store<f64>(this.slopes + factor, frames > 0 ? (target - load<f64>(place)) / frames : 0);
    if (frames == 0) store<f64>(place, target);
  }

  /** Filters a row of frames in place: two interleaved channels of 64-bit floats. */
  filter(row: usize, frames: i32): void {
    if (this.returning) {
      this.returning = false;
      this.inner = silence;
      this.outer = v128.load(row);
    }
    if (this.gliding) this.filterGliding(row, frames);
    else this.filterSteadily(row, frames);
  }

  /**
   * The same with another section in series. If both are steady, they are computed in one interleaved loop, which
   * hides their latency.
   */
  filterWith(next: Section, row: usize, frames: i32): void {
    if (this.gliding || next.gliding) {
      this.filter(row, frames);
      next.filter(row, frames);
      return;
    }
    const keep1 = v128.load64_splat(this.factors, innerFromInner);
    const turn1 = v128.load64_splat(this.factors, innerFromOuter);
    const lift1 = v128.load64_splat(this.factors, outerFromOuter);
    const fromInput1 = v128.load64_splat(this.factors, outputFromInput);
    const fromInner1 = v128.load64_splat(this.factors, outputFromInner);
    const fromOuter1 = v128.load64_splat(this.factors, outputFromOuter);
    const keep2 = v128.load64_splat(next.factors, innerFromInner);
    const turn2 = v128.load64_splat(next.factors, innerFromOuter);
    const lift2 = v128.load64_splat(next.factors, outerFromOuter);
    const fromInput2 = v128.load64_splat(next.factors, outputFromInput);
    const fromInner2 = v128.load64_splat(next.factors, outputFromInner);
    const fromOuter2 = v128.load64_splat(next.factors, outputFromOuter);
    let inner1 = this.inner;
    let outer1 = this.outer;
    let inner2 = next.inner;
    let outer2 = next.outer;
    for (const end = row + 16 * <usize>frames; row < end; row += 16) {
      const input = v128.load(row);
      const rest1 = f64x2.sub(input, outer1);
      const state1 = f64x2.add(f64x2.mul(fromInner1, inner1), f64x2.mul(fromOuter1, outer1));
      const middle = f64x2.add(f64x2.mul(fromInput1, input), state1);
      outer1 = f64x2.add(f64x2.add(outer1, f64x2.mul(turn1, inner1)), f64x2.mul(lift1, rest1));
      inner1 = f64x2.add(f64x2.mul(keep1, inner1), f64x2.mul(turn1, rest1));
      const rest2 = f64x2.sub(middle, outer2);
      const state2 = f64x2.add(f64x2.mul(fromInner2, inner2), f64x2.mul(fromOuter2, outer2));
      v128.store(row, f64x2.add(f64x2.mul(fromInput2, middle), state2));
      outer2 = f64x2.add(f64x2.add(outer2, f64x2.mul(turn2, inner2)), f64x2.mul(lift2, rest2));
      inner2 = f64x2.add(f64x2.mul(keep2, inner2), f64x2.mul(turn2, rest2));
    }
    this.keep(inner1, outer1);
    next.keep(inner2, outer2);
  }

  private keep(inner: v128, outer: v128): void {
    this.inner = v128.and(inner, f64x2.ge(f64x2.abs(inner), inaudible));
    this.outer = v128.and(outer, f64x2.ge(f64x2.abs(outer), inaudible));
  }

  private filterSteadily(row: usize, frames: i32): void {
    const factors = this.factors;
    const keep = v128.load64_splat(factors, innerFromInner);
    const turn = v128.load64_splat(factors, innerFromOuter);
    const lift = v128.load64_splat(factors, outerFromOuter);
    const fromInput = v128.load64_splat(factors, outputFromInput);
    const fromInner = v128.load64_splat(factors, outputFromInner);
    const fromOuter = v128.load64_splat(factors, outputFromOuter);
    let inner = this.inner;
    let outer = this.outer;
    for (const end = row + 16 * <usize>frames; row < end; row += 16) {
      const input = v128.load(row);
      const rest = f64x2.sub(input, outer);
      const state = f64x2.add(f64x2.mul(fromInner, inner), f64x2.mul(fromOuter, outer));
      v128.store(row, f64x2.add(f64x2.mul(fromInput, input), state));
      outer = f64x2.add(f64x2.add(outer, f64x2.mul(turn, inner)), f64x2.mul(lift, rest));
      inner = f64x2.add(f64x2.mul(keep, inner), f64x2.mul(turn, rest));
    }
    this.keep(inner, outer);
  }

  private filterGliding(row: usize, frames: i32): void {
    const factors = this.factors;
    const slopes = this.slopes;
    let inner = this.inner;
    let outer = this.outer;
    for (const end = row + 16 * <usize>frames; row < end; row += 16) {
      for (let i: usize = 0; i < factorBytes; i += 16) {
        v128.store(factors + i, f64x2.add(v128.load(factors + i), v128.load(slopes + i)));
      }
      const turn = v128.load64_splat(factors, innerFromOuter);
      const input = v128.load(row);
      const rest = f64x2.sub(input, outer);
      const state = f64x2.add(
        f64x2.mul(v128.load64_splat(factors, outputFromInner), inner),
        f64x2.mul(v128.load64_splat(factors, outputFromOuter), outer),
      );
      v128.store(row, f64x2.add(f64x2.mul(v128.load64_splat(factors, outputFromInput), input), state));
      const raised = f64x2.add(outer, f64x2.mul(turn, inner));
      outer = f64x2.add(raised, f64x2.mul(v128.load64_splat(factors, outerFromOuter), rest));
      inner = f64x2.add(f64x2.mul(v128.load64_splat(factors, innerFromInner), inner), f64x2.mul(turn, rest));
    }
    this.keep(inner, outer);
  }
}

/** The current block: two interleaved channels of 64-bit floats. */
const row: usize = memory.data(16 * piece, 16);

/** Sections in series. Between them, samples have 64 bits. */
export class Sections {
  private list: StaticArray<Section>;

  constructor(count: i32) {
    this.list = new StaticArray<Section>(count);
    for (let i = 0; i < count; i++) this.list[i] = new Section();
  }

  at(index: i32): Section {
    return this.list[index];
  }

  clear(): void {
    for (let i = 0; i < this.list.length; i++) this.list[i].clear();
  }

  /** Filters two channels in place. A single channel is given twice. */
  process(left: usize, right: usize, frames: i32): void {
    while (frames > 0) {
      const count = min(frames, piece);
      let place = this.nextAwake(0);
      if (place == this.list.length) return;
      widen(left, right, row, count);
      while (place < this.list.length) {
        const section = this.list[place];
        const next = this.nextAwake(place + 1);
        if (next < this.list.length) section.filterWith(this.list[next], row, count);
        else section.filter(row, count);
        place = this.nextAwake(next + 1);
      }
      narrow(row, left, right, count);
      left = pointerTo(left, count);
      right = pointerTo(right, count);
      frames -= count;
    }
  }

  /** The first section from `place` on that isn't bypassed. */
  private nextAwake(place: i32): i32 {
    while (place < this.list.length && this.list[place].resting) place++;
    return place;
  }
}

/** Interleaves two channels as 64-bit floats. */
export function widen(left: usize, right: usize, row: usize, frames: i32): void {
  for (const end = pointerTo(left, frames); left < end; left += 4, right += 4, row += 16) {
    v128.store(row, f64x2.promote_low_f32x4(v128.load32_lane(right, v128.load32_zero(left), 1)));
  }
}

export function narrow(row: usize, left: usize, right: usize, frames: i32): void {
  for (const end = pointerTo(left, frames); left < end; left += 4, right += 4, row += 16) {
    const frame = f32x4.demote_f64x2_zero(v128.load(row));
    v128.store32_lane(left, frame, 0);
    v128.store32_lane(right, frame, 1);
  }
}
