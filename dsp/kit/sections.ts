import { pointerTo } from './floats';
import { allocateSmall } from './memory';

const silence = f64x2.splat(0);
/** Smaller states become 0, or they would decay to denormals, which are slow to compute with. */
const minState = f64x2.splat(1e-60);

/** Frames that a section processes at a time, each 16 bytes long. */
const maxFrames = 256;

const bandFromBand: usize = 0;
const bandFromLow: usize = 8;
const lowFromLow: usize = 16;
const outputFromInput: usize = 24;
const outputFromBand: usize = 32;
const outputFromLow: usize = 40;
const coefficientBytes: u32 = 48;

/**
 * A second-order filter (biquad) for two channels, in 64 bits. `filter-design.ts` sets its coefficients.
 *
 * It is a state-variable filter with trapezoidal integrators, as A. Simper and V. Zavalishin describe it. Without
 * input, the energy of its state never grows, even while its coefficients change: it can ramp from any filter to any
 * other.
 */
export class Section {
  private bandState: v128 = silence;
  private lowState: v128 = silence;
  /** The coefficients of the next state and the output, and their change per frame. */
  private coefficients: usize = allocateSmall(coefficientBytes);
  private slopes: usize = allocateSmall(coefficientBytes);
  private ramping: bool = false;
  private resuming: bool = false;
  /** When the filter resumes, its state is that of a constant input. */
  bypassed: bool = true;

  constructor() {
    this.rampTo(1, 1, 1, 0, 0, 0);
  }

  clear(): void {
    this.bandState = silence;
    this.lowState = silence;
    this.resuming = false;
  }

  /**
   * Ramps to another filter within `frames` frames, or changes at once if that is 0. `edge` is its prewarped frequency,
   * tan(pi frequency / rate). With s normalized to that, its analog response is high + (band s + low) / (s^2 + damping
   * s + 1).
   */
  rampTo(edge: f64, damping: f64, high: f64, band: f64, low: f64, frames: i32): void {
    const a1 = 1 / (1 + edge * (edge + damping));
    const a2 = edge * a1;
    const a3 = edge * a2;
    // The coefficients of the state can jump while it isn't audible.
    const stateFrames = this.bypassed ? 0 : frames;
    this.rampCoefficient(bandFromBand, 2 * a1 - 1, stateFrames);
    this.rampCoefficient(bandFromLow, 2 * a2, stateFrames);
    this.rampCoefficient(lowFromLow, 2 * a3, stateFrames);
    const direct = band * a2 + low * a3;
    this.rampOutput(high + direct, band * a1 + low * a2, low - direct, frames);
  }

  /** Ramps to a bypass within `frames` frames, or changes at once if that is 0. */
  rampToBypass(frames: i32): void {
    memory.fill(this.slopes, 0, coefficientBytes);
    this.rampOutput(1, 0, 0, frames);
  }

  private rampOutput(input: f64, band: f64, low: f64, frames: i32): void {
    const isBypass = input == 1 && band == 0 && low == 0;
    const atOnce = frames == 0 || (this.bypassed && isBypass);
    if (this.bypassed && !atOnce) this.resuming = true;
    this.bypassed = isBypass && atOnce;
    this.ramping = !atOnce;
    this.rampCoefficient(outputFromInput, input, frames);
    this.rampCoefficient(outputFromBand, band, frames);
    this.rampCoefficient(outputFromLow, low, frames);
  }

  private rampCoefficient(offset: usize, target: f64, frames: i32): void {
    const pointer = this.coefficients + offset;
    store<f64>(this.slopes + offset, frames > 0 ? (target - load<f64>(pointer)) / frames : 0);
    if (frames == 0) store<f64>(pointer, target);
  }

  /** Filters a row of frames in place: two interleaved channels of 64-bit floats. */
  filter(row: usize, frames: i32): void {
    if (this.resuming) {
      this.resuming = false;
      this.bandState = silence;
      this.lowState = v128.load(row);
    }
    if (this.ramping) this.filterRamping(row, frames);
    else this.filterConstant(row, frames);
  }

  /**
   * Filters a row with this section and another one in series. If both are steady, they are computed in one interleaved
   * loop, which hides their latency.
   */
  filterWith(next: Section, row: usize, frames: i32): void {
    if (this.ramping || next.ramping) {
      this.filter(row, frames);
      next.filter(row, frames);
      return;
    }
    const bandBand1 = v128.load64_splat(this.coefficients, bandFromBand);
    const bandLow1 = v128.load64_splat(this.coefficients, bandFromLow);
    const lowLow1 = v128.load64_splat(this.coefficients, lowFromLow);
    const fromInput1 = v128.load64_splat(this.coefficients, outputFromInput);
    const fromBand1 = v128.load64_splat(this.coefficients, outputFromBand);
    const fromLow1 = v128.load64_splat(this.coefficients, outputFromLow);
    const bandBand2 = v128.load64_splat(next.coefficients, bandFromBand);
    const bandLow2 = v128.load64_splat(next.coefficients, bandFromLow);
    const lowLow2 = v128.load64_splat(next.coefficients, lowFromLow);
    const fromInput2 = v128.load64_splat(next.coefficients, outputFromInput);
    const fromBand2 = v128.load64_splat(next.coefficients, outputFromBand);
    const fromLow2 = v128.load64_splat(next.coefficients, outputFromLow);
    let band1 = this.bandState;
    let low1 = this.lowState;
    let band2 = next.bandState;
    let low2 = next.lowState;
    for (const end = row + 16 * <usize>frames; row < end; row += 16) {
      const input = v128.load(row);
      const difference1 = f64x2.sub(input, low1);
      const state1 = f64x2.add(f64x2.mul(fromBand1, band1), f64x2.mul(fromLow1, low1));
      const middle = f64x2.add(f64x2.mul(fromInput1, input), state1);
      low1 = f64x2.add(f64x2.add(low1, f64x2.mul(bandLow1, band1)), f64x2.mul(lowLow1, difference1));
      band1 = f64x2.add(f64x2.mul(bandBand1, band1), f64x2.mul(bandLow1, difference1));
      const difference2 = f64x2.sub(middle, low2);
      const state2 = f64x2.add(f64x2.mul(fromBand2, band2), f64x2.mul(fromLow2, low2));
      v128.store(row, f64x2.add(f64x2.mul(fromInput2, middle), state2));
      low2 = f64x2.add(f64x2.add(low2, f64x2.mul(bandLow2, band2)), f64x2.mul(lowLow2, difference2));
      band2 = f64x2.add(f64x2.mul(bandBand2, band2), f64x2.mul(bandLow2, difference2));
    }
    this.storeState(band1, low1);
    next.storeState(band2, low2);
  }

  private storeState(band: v128, low: v128): void {
    this.bandState = v128.and(band, f64x2.ge(f64x2.abs(band), minState));
    this.lowState = v128.and(low, f64x2.ge(f64x2.abs(low), minState));
  }

  private filterConstant(row: usize, frames: i32): void {
    const coefficients = this.coefficients;
    const bandBand = v128.load64_splat(coefficients, bandFromBand);
    const bandLow = v128.load64_splat(coefficients, bandFromLow);
    const lowLow = v128.load64_splat(coefficients, lowFromLow);
    const fromInput = v128.load64_splat(coefficients, outputFromInput);
    const fromBand = v128.load64_splat(coefficients, outputFromBand);
    const fromLow = v128.load64_splat(coefficients, outputFromLow);
    let band = this.bandState;
    let low = this.lowState;
    for (const end = row + 16 * <usize>frames; row < end; row += 16) {
      const input = v128.load(row);
      const difference = f64x2.sub(input, low);
      const state = f64x2.add(f64x2.mul(fromBand, band), f64x2.mul(fromLow, low));
      v128.store(row, f64x2.add(f64x2.mul(fromInput, input), state));
      low = f64x2.add(f64x2.add(low, f64x2.mul(bandLow, band)), f64x2.mul(lowLow, difference));
      band = f64x2.add(f64x2.mul(bandBand, band), f64x2.mul(bandLow, difference));
    }
    this.storeState(band, low);
  }

  private filterRamping(row: usize, frames: i32): void {
    const coefficients = this.coefficients;
    const slopes = this.slopes;
    let band = this.bandState;
    let low = this.lowState;
    for (const end = row + 16 * <usize>frames; row < end; row += 16) {
      for (let i: usize = 0; i < coefficientBytes; i += 16) {
        v128.store(coefficients + i, f64x2.add(v128.load(coefficients + i), v128.load(slopes + i)));
      }
      const bandLow = v128.load64_splat(coefficients, bandFromLow);
      const input = v128.load(row);
      const difference = f64x2.sub(input, low);
      const state = f64x2.add(
        f64x2.mul(v128.load64_splat(coefficients, outputFromBand), band),
        f64x2.mul(v128.load64_splat(coefficients, outputFromLow), low),
      );
      v128.store(row, f64x2.add(f64x2.mul(v128.load64_splat(coefficients, outputFromInput), input), state));
      const raised = f64x2.add(low, f64x2.mul(bandLow, band));
      low = f64x2.add(raised, f64x2.mul(v128.load64_splat(coefficients, lowFromLow), difference));
      band = f64x2.add(
        f64x2.mul(v128.load64_splat(coefficients, bandFromBand), band),
        f64x2.mul(bandLow, difference),
      );
    }
    this.storeState(band, low);
  }
}

/** The current block: two interleaved channels of 64-bit floats. */
const row: usize = memory.data(16 * maxFrames, 16);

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
      const count = min(frames, maxFrames);
      let index = this.nextActive(0);
      if (index == this.list.length) return;
      interleave(left, right, row, count);
      while (index < this.list.length) {
        const section = this.list[index];
        const next = this.nextActive(index + 1);
        if (next < this.list.length) section.filterWith(this.list[next], row, count);
        else section.filter(row, count);
        index = this.nextActive(next + 1);
      }
      deinterleave(row, left, right, count);
      left = pointerTo(left, count);
      right = pointerTo(right, count);
      frames -= count;
    }
  }

  /** The first section from `index` on that isn't bypassed. */
  private nextActive(index: i32): i32 {
    while (index < this.list.length && this.list[index].bypassed) index++;
    return index;
  }
}

/** Interleaves two channels as 64-bit floats. */
export function interleave(left: usize, right: usize, row: usize, frames: i32): void {
  for (const end = pointerTo(left, frames); left < end; left += 4, right += 4, row += 16) {
    v128.store(row, f64x2.promote_low_f32x4(v128.load32_lane(right, v128.load32_zero(left), 1)));
  }
}

export function deinterleave(row: usize, left: usize, right: usize, frames: i32): void {
  for (const end = pointerTo(left, frames); left < end; left += 4, right += 4, row += 16) {
    const frame = f32x4.demote_f64x2_zero(v128.load(row));
    v128.store32_lane(left, frame, 0);
    v128.store32_lane(right, frame, 1);
  }
}
