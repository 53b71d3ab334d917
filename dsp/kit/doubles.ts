/** Rows of 64-bit floats, for sums that must be exact. */

export function doubleAt(row: usize, index: i32): f64 {
  return load<f64>(pointerToDouble(row, index));
}

export function setDouble(row: usize, index: i32, value: f64): void {
  store<f64>(pointerToDouble(row, index), value);
}

export function pointerToDouble(row: usize, index: i32): usize {
  return row + <usize>index * 8;
}

export function clearDoubles(row: usize, count: i32): void {
  memory.fill(row, 0, pointerToDouble(0, count));
}

/** The dot product of two rows. */
export function dotDoubles(a: usize, b: usize, count: i32): f64 {
  let sums = f64x2.splat(0);
  const end = pointerToDouble(a, count);
  for (; a + 16 <= end; a += 16, b += 16) sums = f64x2.add(sums, f64x2.mul(v128.load(a), v128.load(b)));
  const sum = f64x2.extract_lane(sums, 0) + f64x2.extract_lane(sums, 1);
  return a < end ? sum + load<f64>(a) * load<f64>(b) : sum;
}

/** Adds `factor` times `source` to `target`. */
export function addScaledDoubles(target: usize, source: usize, factor: f64, count: i32): void {
  const factors = f64x2.splat(factor);
  const end = pointerToDouble(target, count);
  for (; target + 16 <= end; target += 16, source += 16) {
    v128.store(target, f64x2.add(v128.load(target), f64x2.mul(factors, v128.load(source))));
  }
  if (target < end) store<f64>(target, load<f64>(target) + factor * load<f64>(source));
}

/** The highest absolute value. */
export function peakOfDoubles(row: usize, count: i32): f64 {
  let peak: f64 = 0;
  for (let i = 0; i < count; i++) peak = max(peak, abs(doubleAt(row, i)));
  return peak;
}
