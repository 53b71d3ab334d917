/** Silence counts as -200 dB. */
const silentPower = f32x4.splat(1e-20);

const one = f32x4.splat(1);
const rootHalf = i32x4.splat(0x3f3504f3);
const mantissa = i32x4.splat(0x007fffff);
const third = f32x4.splat(1.0 / 3);
const fifth = f32x4.splat(1.0 / 5);
const seventh = f32x4.splat(1.0 / 7);
const perLogarithm = f32x4.splat(<f32>(20 / Math.LN10));
const perOctave = f32x4.splat(<f32>(10 * Math.log10(2)));
const octavesPerDecibel = f32x4.splat(<f32>(Math.log2(10) / 20));
const maxOctaves = f32x4.splat(100);
const minOctaves = f32x4.splat(-100);
const roundingOffset = f32x4.splat(12582912);
const ln2 = f32x4.splat(<f32>Math.LN2);
const half = f32x4.splat(0.5);
const sixth = f32x4.splat(1.0 / 6);
const fourth = f32x4.splat(0.25);

/** Converts dB to a gain. */
export function decibelsToGain(decibels: f32): f32 {
  return <f32>Math.pow(10, decibels / 20);
}

/** Converts four powers to dB, within 0.00001 dB. NaN counts as silence. */
export function powersToDecibels(powers: v128): v128 {
  const audible = f32x4.pmax(silentPower, powers);
  // A power is 2 ^ octave times a factor around 1, whose logarithm is a short series.
  const offset = i32x4.sub(audible, rootHalf);
  const octave = i32x4.shr_s(offset, 23);
  const factor = i32x4.add(v128.and(offset, mantissa), rootHalf);
  const ratio = f32x4.div(f32x4.sub(factor, one), f32x4.add(factor, one));
  const square = f32x4.mul(ratio, ratio);
  let series = f32x4.add(fifth, f32x4.mul(square, seventh));
  series = f32x4.add(third, f32x4.mul(square, series));
  series = f32x4.add(one, f32x4.mul(square, series));
  return f32x4.add(
    f32x4.mul(f32x4.mul(ratio, series), perLogarithm),
    f32x4.mul(f32x4.convert_i32x4_s(octave), perOctave),
  );
}

/** Converts four levels in dB to gains, with a relative error below a millionth. Gains are limited to 2 ^ ±100. */
export function decibelsToGains(decibels: v128): v128 {
  const octaves = f32x4.mul(decibels, octavesPerDecibel);
  const bounded = f32x4.pmin(maxOctaves, f32x4.pmax(minOctaves, octaves));
  // Rounds by adding 1.5 * 2 ^ 23: such a float has no fraction, and its last bits are the whole octaves.
  const rounded = f32x4.add(bounded, roundingOffset);
  const whole = f32x4.sub(rounded, roundingOffset);
  const power = i32x4.add(i32x4.shl(rounded, 23), one);
  // The rest is at most half an octave, where the first terms of the exponential series are enough.
  const fraction = f32x4.mul(f32x4.sub(bounded, whole), ln2);
  let series = f32x4.add(one, f32x4.mul(fraction, sixth));
  series = f32x4.add(one, f32x4.mul(f32x4.mul(fraction, fifth), series));
  series = f32x4.add(one, f32x4.mul(f32x4.mul(fraction, fourth), series));
  series = f32x4.add(one, f32x4.mul(f32x4.mul(fraction, third), series));
  series = f32x4.add(one, f32x4.mul(f32x4.mul(fraction, half), series));
  return f32x4.mul(power, f32x4.add(one, f32x4.mul(fraction, series)));
}
