/** Real and imaginary part of the poles of Bessel filters of order 1 to 8, those of order n from n * n / 4 on. */
const besselPoles = memory.data<f64>([
  // 1
  -1, 0,
  // 2
  -1.1016013305921622, 0.6360098247570347,
  // 3
  -1.0474091610089356, 0.9992644362806378, -1.3226757999104454, 0,
  // 4
  -0.9952087643502733, 1.2571057394546659, -1.3700678305514442, 0.4102497174937536,
  // 5
  -0.9576765485626817, 1.4711243207303948, -1.380877325860439, 0.717909587626767, -1.5023162714474805, 0,
  // 6
  -0.9306565229468591, 1.6618632689425892, -1.3818580975965522, 0.9714718907115728, -1.5714904036160273,
  0.3208963742226284,
  // 7
  -0.909867780623473, 1.8364513530363924, -1.3789032167954598, 1.1915667778006531, -1.6120387662261255,
  0.5892445069314552, -1.684368179273167, 0,
  // 8
  -0.892869718847139, 1.998325843641303, -1.37384121763738, 1.388356575877573, -1.6369394181268535,
  0.8227956251397451, -1.7574084004016484, 0.272867575102227,
]);

export const butterworth = 0;
export const chebyshev = 1;
export const bessel = 2;

/** The poles of an analog low-pass prototype with its edge at 1 rad/s. */
export class AnalogPrototype {
  /** The selected pole: one of a conjugate pair, or the single one of an odd order. */
  re: f64 = 0;
  im: f64 = 0;
  private family: i32 = butterworth;
  private order: i32 = 1;
  private realRadius: f64 = 1;
  private imaginaryRadius: f64 = 1;

  /** `ripple` is the passband ripple of a Chebyshev filter, in dB. */
  set(family: i32, order: i32, ripple: f64): void {
    this.family = family;
    this.order = order;
    const spread = family == chebyshev ? Math.asinh(1 / Math.sqrt(Math.pow(10, ripple / 10) - 1)) / order : 0;
    this.realRadius = family == chebyshev ? Math.sinh(spread) : 1;
    this.imaginaryRadius = family == chebyshev ? Math.cosh(spread) : 1;
  }

  /** The number of conjugate pairs and single poles. */
  get count(): i32 {
    return (this.order + 1) >> 1;
  }

  /** Sets `re` and `im` to a pole of the pair, or single pole, with this index. */
  select(index: i32): void {
    if (this.family == bessel) {
      const pole = besselPoles + 16 * <usize>(((this.order * this.order) >> 2) + index);
      this.re = load<f64>(pole);
      this.im = load<f64>(pole, 8);
      return;
    }
    const isSingle = 2 * index + 1 == this.order;
    const angle = (Math.PI * (2 * index + 1)) / (2 * this.order);
    this.re = -this.realRadius * Math.sin(angle);
    this.im = isSingle ? 0 : this.imaginaryRadius * Math.cos(angle);
  }
}
