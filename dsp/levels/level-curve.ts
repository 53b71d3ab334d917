import { pointerTo } from '../kit/floats';

const none = f32x4.splat(0);
const half = f32x4.splat(0.5);

/** Narrower knees are corners. */
const corner: f32 = 1e-4;

/** Adds to the gains in `row` what a compressor does at the levels given, all in dB. */
export function addCompression(
  row: usize,
  levels: usize,
  count: i32,
  threshold: f32,
  ratio: f32,
  knee: f32,
): void {
  const slope = f32x4.splat(1 / max<f32>(1, ratio) - 1);
  addExcess(row, levels, count, f32x4.splat(threshold), f32x4.splat(1), slope, knee);
}

/** Adds to the gains in `row` what an expander does at the levels given, all in dB. */
export function addExpansion(
  row: usize,
  levels: usize,
  count: i32,
  threshold: f32,
  ratio: f32,
  knee: f32,
): void {
  const slope = f32x4.splat(1 - max<f32>(1, ratio));
  addExcess(row, levels, count, f32x4.splat(threshold), f32x4.splat(-1), slope, knee);
}

/** Adds `slope` dB for every dB that a level is past the threshold. Over the width of the knee it sets in gradually. */
function addExcess(
  row: usize,
  levels: usize,
  count: i32,
  threshold: v128,
  direction: v128,
  slope: v128,
  knee: f32,
): void {
  const width = f32x4.splat(max(corner, knee));
  const halfWidth = f32x4.mul(half, width);
  const bend = f32x4.div(half, width);
  for (let at: usize = 0, end = pointerTo(0, count); at < end; at += 16) {
    const distance = f32x4.mul(direction, f32x4.sub(v128.load(levels + at), threshold));
    const inKnee = f32x4.pmin(width, f32x4.pmax(none, f32x4.add(distance, halfWidth)));
    const beyond = f32x4.pmax(none, f32x4.sub(distance, halfWidth));
    const excess = f32x4.add(f32x4.mul(bend, f32x4.mul(inKnee, inKnee)), beyond);
    v128.store(row + at, f32x4.add(v128.load(row + at), f32x4.mul(slope, excess)));
  }
}
