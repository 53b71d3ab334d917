/**
 * Arrays of 32-bit floats, given by their address. Counts are in floats. Fast loops increment the address and handle
 * four floats at a time.
 */

export function floatAt(row: usize, index: i32): f32 {
  return load<f32>(pointerTo(row, index));
}

export function setFloat(row: usize, index: i32, value: f32): void {
  store<f32>(pointerTo(row, index), value);
}

export function pointerTo(row: usize, index: i32): usize {
  return row + <usize>index * 4;
}

/** Up to this many floats, a loop is faster than the browser's `memory.copy` and `memory.fill`. */
const shortRow = 512;

/** The rows may overlap. */
export function copyFloats(target: usize, source: usize, count: i32): void {
  const end = pointerTo(target, count);
  if (count > shortRow || (source < target && target < pointerTo(source, count))) {
    memory.copy(target, source, end - target);
    return;
  }
  for (; target + 16 <= end; target += 16, source += 16) v128.store(target, v128.load(source));
  for (; target < end; target += 4, source += 4) store<f32>(target, load<f32>(source));
}

export function clearFloats(target: usize, count: i32): void {
  if (count > shortRow) memory.fill(target, 0, pointerTo(0, count));
  else fillFloats(target, count, 0);
}

export function fillFloats(target: usize, count: i32, value: f32): void {
  const end = pointerTo(target, count);
  const values = f32x4.splat(value);
  for (; target + 16 <= end; target += 16) v128.store(target, values);
  for (; target < end; target += 4) store<f32>(target, value);
}

/** Adds `source` to `target`. */
export function addFloats(target: usize, source: usize, count: i32): void {
  const end = pointerTo(target, count);
  for (; target + 16 <= end; target += 16, source += 16) {
    v128.store(target, f32x4.add(v128.load(target), v128.load(source)));
  }
  for (; target < end; target += 4, source += 4) store<f32>(target, load<f32>(target) + load<f32>(source));
}

/** Multiplies `target` by `source`. */
export function multiplyFloats(target: usize, source: usize, count: i32): void {
  const end = pointerTo(target, count);
  for (; target + 16 <= end; target += 16, source += 16) {
    v128.store(target, f32x4.mul(v128.load(target), v128.load(source)));
  }
  for (; target < end; target += 4, source += 4) store<f32>(target, load<f32>(target) * load<f32>(source));
}

/** The limits of valid samples. Smaller ones would lead to denormals, larger ones to overflows. */
const minSample: f32 = 1e-30;
const maxSample: f32 = 1e12;

/** Sets samples to 0 that are not finite or outside the limits. */
export function sanitizeSamples(samples: usize, count: i32): void {
  const end = pointerTo(samples, count);
  const smallest = f32x4.splat(minSample);
  const peak = f32x4.splat(maxSample);
  for (; samples + 16 <= end; samples += 16) {
    const values = v128.load(samples);
    const size = f32x4.abs(values);
    const valid = v128.and(f32x4.ge(size, smallest), f32x4.le(size, peak));
    v128.store(samples, v128.and(values, valid));
  }
  for (; samples < end; samples += 4) {
    const size = abs(load<f32>(samples));
    if (!(size >= minSample && size <= maxSample)) store<f32>(samples, 0);
  }
}

/** The highest absolute sample. */
export function peakOf(samples: usize, count: i32): f32 {
  const end = pointerTo(samples, count);
  let sizes = f32x4.splat(0);
  for (; samples + 16 <= end; samples += 16) sizes = f32x4.pmax(sizes, f32x4.abs(v128.load(samples)));
  let largest = maxLane(sizes);
  for (; samples < end; samples += 4) largest = max(largest, abs(load<f32>(samples)));
  return largest;
}

export function maxLane(four: v128): f32 {
  return max(
    max(f32x4.extract_lane(four, 0), f32x4.extract_lane(four, 1)),
    max(f32x4.extract_lane(four, 2), f32x4.extract_lane(four, 3)),
  );
}

export function sumLanes(four: v128): f32 {
  const half = f32x4.extract_lane(four, 0) + f32x4.extract_lane(four, 1);
  return half + f32x4.extract_lane(four, 2) + f32x4.extract_lane(four, 3);
}
