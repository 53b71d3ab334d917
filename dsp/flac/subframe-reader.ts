import { BitReader } from './bit-reader';

const mostTaps = 32;

/** Of a predictor, the latest sample's first. Zeros behind them make their count a multiple of four. */
const factors = memory.data(8 * mostTaps, 16);

/** Reads one channel of a frame. Answers whether it could; what runs past the end is found by the caller. */
export function readSubframe(bits: BitReader, samples: usize, frames: i32, depth: i32): bool {
  const head = bits.read(8);
  const type = <i32>(head >> 1);
  const emptyBits = head & 1 ? <i32>bits.readZeros() + 1 : 0;
  const width = depth - emptyBits;
  if (type > 63 || width < 1 || width > 32) return false;
  if (type == 0) {
    const value = bits.readSigned(width);
    for (let i = 0; i < frames; i++) store<i32>(samples + 4 * i, value);
  } else if (type == 1) {
    readPlain(bits, samples, frames, width);
  } else if (type >= 8 && type <= 12) {
    if (!readPredicted(bits, samples, frames, width, type - 8, false)) return false;
  } else if (type >= 32) {
    if (!readPredicted(bits, samples, frames, width, type - 31, true)) return false;
  } else {
    return false;
  }
  if (emptyBits > 0) {
    for (let i = 0; i < frames; i++) store<i32>(samples + 4 * i, load<i32>(samples + 4 * i) << emptyBits);
  }
  return true;
}

function readPlain(bits: BitReader, samples: usize, count: i32, width: i32): void {
  for (let i = 0; i < count; i++) store<i32>(samples + 4 * i, bits.readSigned(width));
}

function readPredicted(
  bits: BitReader,
  samples: usize,
  frames: i32,
  width: i32,
  taps: i32,
  isLinear: bool,
): bool {
  if (taps > frames) return false;
  readPlain(bits, samples, taps, width);
  memory.fill(factors, 0, 8 * mostTaps);
  let shift: i64 = 0;
  if (isLinear) {
    const precision = <i32>bits.read(4) + 1;
    shift = bits.readSigned(5);
    if (precision == 16 || shift < 0) return false;
    for (let tap = 0; tap < taps; tap++) store<i64>(factors + 8 * tap, bits.readSigned(precision));
  } else {
    setFixedFactors(taps);
  }
  if (!readResidual(bits, samples, frames, taps)) return false;
  addPrediction(samples + 4 * taps, samples + 4 * frames, taps, shift);
  return true;
}

/** Those that follow a line, a parabola and so on through the last samples: binomials of changing sign. */
function setFixedFactors(taps: i32): void {
  let factor: i64 = -1;
  for (let tap = 0; tap < taps; tap++) {
    factor = (-factor * (taps - tap)) / (tap + 1);
    store<i64>(factors + 8 * tap, factor);
  }
}

/** What the predictor has left over, in parts of one length with a code parameter each. */
function readResidual(bits: BitReader, samples: usize, frames: i32, taps: i32): bool {
  const method = bits.read(2);
  const order = bits.read(4);
  const partFrames = frames >> order;
  if (method > 1 || partFrames << order != frames || partFrames < taps) return false;
  const parameterBits = 4 + method;
  const unpacked = (1 << parameterBits) - 1;
  let start = taps;
  for (let end = partFrames; end <= frames; end += partFrames) {
    const parameter = <i32>bits.read(parameterBits);
    const at = samples + 4 * start;
    if (parameter == unpacked) readPlain(bits, at, end - start, bits.read(5));
    else bits.readRice(at, end - start, parameter);
    if (bits.left < 0) return false;
    start = end;
  }
  return true;
}

/** Four taps a round: with one at a time, most of the time would go into counting them. */
function addPrediction(from: usize, to: usize, taps: i32, shift: i64): void {
  const end = factors + 8 * <usize>taps;
  for (; from < to; from += 4) {
    let sum: i64 = 0;
    let at = from;
    for (let factor = factors; factor < end; factor += 32) {
      sum +=
        load<i64>(factor) * load<i32>(at - 4) +
        load<i64>(factor, 8) * load<i32>(at - 8) +
        load<i64>(factor, 16) * load<i32>(at - 12) +
        load<i64>(factor, 24) * load<i32>(at - 16);
      at -= 16;
    }
    store<i32>(from, load<i32>(from) + <i32>(sum >> shift));
  }
}
