/** The factor for a level in dB. */
export function decibelsToGain(decibels: f32): f32 {
  return <f32>Math.pow(10, decibels / 20);
}

/** What an unsound sample counts as: 0 for one that is not finite or too small to hear or to compute fast. */
export function admitSamples(samples: usize, count: i32): void {
  const end = samples + ((<usize>count) << 2);
  const smallest = f32x4.splat(1e-30);
  const largest = f32x4.splat(f32.MAX_VALUE);
  for (; samples + 16 <= end; samples += 16) {
    const values = v128.load(samples);
    const size = f32x4.abs(values);
    const sound = v128.and(f32x4.ge(size, smallest), f32x4.le(size, largest));
    v128.store(samples, v128.and(values, sound));
  }
  for (; samples < end; samples += 4) {
    const size = abs(load<f32>(samples));
    if (!(size >= 1e-30 && size <= f32.MAX_VALUE)) store<f32>(samples, 0);
  }
}
