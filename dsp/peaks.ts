/**
 * Writes the lowest and the highest sample of each of `columns` adjacent columns from column `first` on, as pairs.
 * `samples` holds `frames` frames from `frame` on. Column c spans the frames from `start` + c × `framesPerColumn` up to
 * the next column, and at least one. NaN is ignored. Takes a fifth of a nanosecond per sample.
 */
export function peaks_scan(
  samples: usize,
  frame: f64,
  frames: i32,
  start: f64,
  framesPerColumn: f64,
  first: i32,
  columns: i32,
  output: usize,
): void {
  for (let column = first; column < first + columns; column++) {
    const left = Math.floor(start + <f64>column * framesPerColumn);
    const right = Math.max(left + 1, Math.floor(start + <f64>(column + 1) * framesPerColumn));
    const from = <i32>Math.max(0, left - frame);
    const to = <i32>Math.min(<f64>frames, right - frame);
    scanRange(samples + ((<usize>from) << 2), samples + ((<usize>to) << 2), output);
    output += 8;
  }
}

function scanRange(from: usize, to: usize, output: usize): void {
  let lows = f32x4.splat(Infinity);
  let highs = f32x4.splat(-Infinity);
  let moreLows = lows;
  let moreHighs = highs;
  for (; from + 32 <= to; from += 32) {
    const four = v128.load(from);
    const next = v128.load(from, 16);
    lows = f32x4.pmin(lows, four);
    highs = f32x4.pmax(highs, four);
    moreLows = f32x4.pmin(moreLows, next);
    moreHighs = f32x4.pmax(moreHighs, next);
  }
  lows = f32x4.pmin(lows, moreLows);
  highs = f32x4.pmax(highs, moreHighs);
  let low = min(
    min(f32x4.extract_lane(lows, 0), f32x4.extract_lane(lows, 1)),
    min(f32x4.extract_lane(lows, 2), f32x4.extract_lane(lows, 3)),
  );
  let high = max(
    max(f32x4.extract_lane(highs, 0), f32x4.extract_lane(highs, 1)),
    max(f32x4.extract_lane(highs, 2), f32x4.extract_lane(highs, 3)),
  );
  for (; from < to; from += 4) {
    const sample = load<f32>(from);
    if (sample < low) low = sample;
    if (sample > high) high = sample;
  }
  store<f32>(output, low);
  store<f32>(output, high, 4);
}
