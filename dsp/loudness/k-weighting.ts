const silence = f64x2.splat(0);
const minState = f64x2.splat(1e-30);

/** A biquad filter (transposed direct form II), with the state of two channels. */
class Biquad {
  state1: v128 = silence;
  state2: v128 = silence;

  constructor(
    readonly b0: f64,
    readonly b1: f64,
    readonly b2: f64,
    readonly a1: f64,
    readonly a2: f64,
  ) {}

  clear(): void {
    this.state1 = silence;
    this.state2 = silence;
  }
}

/**
 * The K-weighting filter of loudness meters for two channels: a high shelf for the acoustic effect of the head, then a
 * high-pass. The standard specifies coefficients for 48 kHz. At other rates, they are designed for the same response.
 */
export class KWeighting {
  private shelf: Biquad;
  private highpass: Biquad;

  constructor(rate: f64) {
    this.shelf = shelfAt(rate);
    this.highpass = highpassAt(rate);
  }

  restart(): void {
    this.shelf.clear();
    this.highpass.clear();
  }

  /** Filters a block of both channels, and returns the sums of the squares. */
  energies(first: usize, second: usize, frames: i32): v128 {
    const shelf = this.shelf;
    const highpass = this.highpass;
    const shelfB0 = f64x2.splat(shelf.b0);
    const shelfB1 = f64x2.splat(shelf.b1);
    const shelfB2 = f64x2.splat(shelf.b2);
    const shelfA1 = f64x2.splat(shelf.a1);
    const shelfA2 = f64x2.splat(shelf.a2);
    const passB0 = f64x2.splat(highpass.b0);
    const passB1 = f64x2.splat(highpass.b1);
    const passA1 = f64x2.splat(highpass.a1);
    const passA2 = f64x2.splat(highpass.a2);
    let shelfState1 = shelf.state1;
    let shelfState2 = shelf.state2;
    let passState1 = highpass.state1;
    let passState2 = highpass.state2;
    let energies = silence;
    const end = first + 4 * <usize>frames;
    for (; first < end; first += 4, second += 4) {
      const sample = f64x2.promote_low_f32x4(v128.load32_lane(second, v128.load32_zero(first), 1));
      const shelved = f64x2.add(f64x2.mul(sample, shelfB0), shelfState1);
      shelfState1 = f64x2.sub(
        f64x2.add(f64x2.mul(sample, shelfB1), shelfState2),
        f64x2.mul(shelved, shelfA1),
      );
      shelfState2 = f64x2.sub(f64x2.mul(sample, shelfB2), f64x2.mul(shelved, shelfA2));
      const weighted = f64x2.mul(shelved, passB0);
      const passed = f64x2.add(weighted, passState1);
      passState1 = f64x2.sub(f64x2.add(f64x2.mul(shelved, passB1), passState2), f64x2.mul(passed, passA1));
      passState2 = f64x2.sub(weighted, f64x2.mul(passed, passA2));
      energies = f64x2.add(energies, f64x2.mul(passed, passed));
    }
    shelf.state1 = flushDenormals(shelfState1);
    shelf.state2 = flushDenormals(shelfState2);
    highpass.state1 = flushDenormals(passState1);
    highpass.state2 = flushDenormals(passState2);
    return energies;
  }
}

/** At very low sample rates, the frequency of the shelf is limited to the end of the band. */
function shelfAt(rate: f64): Biquad {
  const tangent = Math.tan(Math.PI * Math.min(1681.974450955533 / rate, 0.45));
  const resonance = tangent / 0.7071752369554196;
  const square = tangent * tangent;
  const high = Math.pow(10, 3.999843853973347 / 20);
  const middle = Math.pow(high, 0.4996667741545416) * resonance;
  const scale = 1 / (1 + resonance + square);
  return new Biquad(
    (high + middle + square) * scale,
    2 * (square - high) * scale,
    (high - middle + square) * scale,
    2 * (square - 1) * scale,
    (1 - resonance + square) * scale,
  );
}

function highpassAt(rate: f64): Biquad {
  const tangent = Math.tan((Math.PI * 38.13547087602444) / rate);
  const resonance = tangent / 0.5003270373238773;
  const square = tangent * tangent;
  const scale = 1 / (1 + resonance + square);
  // The passband gain of the standard's high-pass is slightly above 1.
  const gain = 1.004995 * scale;
  return new Biquad(gain, -2 * gain, gain, 2 * (square - 1) * scale, (1 - resonance + square) * scale);
}

/** Sets denormals to 0, which are slow to compute with. */
function flushDenormals(value: v128): v128 {
  return v128.and(value, f64x2.ge(f64x2.abs(value), minState));
}
