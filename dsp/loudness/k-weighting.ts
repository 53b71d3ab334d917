const silence = f64x2.splat(0);
const inaudible = f64x2.splat(1e-30);

/** A biquad filter (transposed direct form II), with the state of two channels. */
class Biquad {
  late1: v128 = silence;
  late2: v128 = silence;

  constructor(
    readonly in0: f64,
    readonly in1: f64,
    readonly in2: f64,
    readonly out1: f64,
    readonly out2: f64,
  ) {}

  clear(): void {
    this.late1 = silence;
    this.late2 = silence;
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
    const shelfIn0 = f64x2.splat(shelf.in0);
    const shelfIn1 = f64x2.splat(shelf.in1);
    const shelfIn2 = f64x2.splat(shelf.in2);
    const shelfOut1 = f64x2.splat(shelf.out1);
    const shelfOut2 = f64x2.splat(shelf.out2);
    const passIn0 = f64x2.splat(highpass.in0);
    const passIn1 = f64x2.splat(highpass.in1);
    const passOut1 = f64x2.splat(highpass.out1);
    const passOut2 = f64x2.splat(highpass.out2);
    let shelfLate1 = shelf.late1;
    let shelfLate2 = shelf.late2;
    let passLate1 = highpass.late1;
    let passLate2 = highpass.late2;
    let energies = silence;
    const end = first + 4 * <usize>frames;
    for (; first < end; first += 4, second += 4) {
      const sample = f64x2.promote_low_f32x4(v128.load32_lane(second, v128.load32_zero(first), 1));
      const lifted = f64x2.add(f64x2.mul(sample, shelfIn0), shelfLate1);
      shelfLate1 = f64x2.sub(
        f64x2.add(f64x2.mul(sample, shelfIn1), shelfLate2),
        f64x2.mul(lifted, shelfOut1),
      );
      shelfLate2 = f64x2.sub(f64x2.mul(sample, shelfIn2), f64x2.mul(lifted, shelfOut2));
      const edge = f64x2.mul(lifted, passIn0);
      const passed = f64x2.add(edge, passLate1);
      passLate1 = f64x2.sub(f64x2.add(f64x2.mul(lifted, passIn1), passLate2), f64x2.mul(passed, passOut1));
      passLate2 = f64x2.sub(edge, f64x2.mul(passed, passOut2));
      energies = f64x2.add(energies, f64x2.mul(passed, passed));
    }
    shelf.late1 = audible(shelfLate1);
    shelf.late2 = audible(shelfLate2);
    highpass.late1 = audible(passLate1);
    highpass.late2 = audible(passLate2);
    return energies;
  }
}

/** At very low sample rates, the frequency of the shelf is limited to the end of the band. */
function shelfAt(rate: f64): Biquad {
  const turn = Math.tan(Math.PI * Math.min(1681.974450955533 / rate, 0.45));
  const resonance = turn / 0.7071752369554196;
  const square = turn * turn;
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
  const turn = Math.tan((Math.PI * 38.13547087602444) / rate);
  const resonance = turn / 0.5003270373238773;
  const square = turn * turn;
  const scale = 1 / (1 + resonance + square);
  // The passband gain of the standard's high-pass is slightly above 1.
  const gain = 1.004995 * scale;
  return new Biquad(gain, -2 * gain, gain, 2 * (square - 1) * scale, (1 - resonance + square) * scale);
}

/** Sets denormals to 0, which are slow to compute with. */
function audible(value: v128): v128 {
  return v128.and(value, f64x2.ge(f64x2.abs(value), inaudible));
}
