import { BitReader } from './bit-reader';

const maxTaps = 32;

/**
 * The coefficients of the predictor, beginning with that of the latest sample, padded with zeros to a multiple of four.
 */
const coefficients = memory.data(8 * maxTaps, 16);

/**
 * Reads one channel of a frame. False: it is invalid. The caller checks whether the end was passed. The side signal of
 * 32-bit channels has 33 bits, so its samples are of type i64.
 */
export function readSubframe<Sample>(bits: BitReader, samples: usize, frames: i32, depth: i32): bool {
  const head = bits.read(8);
  const type = <i32>(head >> 1);
  const wastedBits = head & 1 ? <i32>bits.readZeros() + 1 : 0;
  const width = depth - wastedBits;
  if (type > 63 || width < 1) return false;
  if (type == 0) {
    const value = readSample<Sample>(bits, width);
    for (let i = 0; i < frames; i++) store<Sample>(samples + sizeof<Sample>() * i, value);
  } else if (type == 1) {
    readVerbatim<Sample>(bits, samples, frames, width);
  } else if (type >= 8 && type <= 12) {
    if (!readPredicted<Sample>(bits, samples, frames, width, type - 8, false)) return false;
  } else if (type >= 32) {
    if (!readPredicted<Sample>(bits, samples, frames, width, type - 31, true)) return false;
  } else {
    return false;
  }
  if (wastedBits > 0) {
    const end = samples + sizeof<Sample>() * frames;
    for (let at = samples; at < end; at += sizeof<Sample>()) {
      store<Sample>(at, load<Sample>(at) << (<Sample>wastedBits));
    }
  }
  return true;
}

function readSample<Sample>(bits: BitReader, width: i32): Sample {
  if (width <= 32) return <Sample>bits.readSigned(width);
  const high = <i64>bits.readSigned(width - 32);
  return <Sample>((high << 32) | bits.read(32));
}

function readVerbatim<Sample>(bits: BitReader, samples: usize, count: i32, width: i32): void {
  for (let i = 0; i < count; i++) {
    store<Sample>(samples + sizeof<Sample>() * i, readSample<Sample>(bits, width));
  }
}

function readPredicted<Sample>(
  bits: BitReader,
  samples: usize,
  frames: i32,
  width: i32,
  taps: i32,
  isLinear: bool,
): bool {
  if (taps > frames) return false;
  readVerbatim<Sample>(bits, samples, taps, width);
  memory.fill(coefficients, 0, 8 * maxTaps);
  let shift: i64 = 0;
  if (isLinear) {
    const precision = <i32>bits.read(4) + 1;
    shift = bits.readSigned(5);
    if (precision == 16 || shift < 0) return false;
    for (let tap = 0; tap < taps; tap++) store<i64>(coefficients + 8 * tap, bits.readSigned(precision));
  } else {
    setFixedCoefficients(taps);
  }
  if (!readResidual<Sample>(bits, samples, frames, taps)) return false;
  const bytes = sizeof<Sample>();
  addPrediction<Sample>(samples + bytes * taps, samples + bytes * frames, taps, shift);
  return true;
}

/** Sets the coefficients of a fixed predictor: binomial coefficients with alternating signs. */
function setFixedCoefficients(taps: i32): void {
  let factor: i64 = -1;
  for (let tap = 0; tap < taps; tap++) {
    factor = (-factor * (taps - tap)) / (tap + 1);
    store<i64>(coefficients + 8 * tap, factor);
  }
}

/** The Rice-coded residual: partitions of equal length, each with its own parameter. */
function readResidual<Sample>(bits: BitReader, samples: usize, frames: i32, taps: i32): bool {
  const method = bits.read(2);
  const order = bits.read(4);
  const partFrames = frames >> order;
  if (method > 1 || partFrames << order != frames || partFrames < taps) return false;
  const parameterBits = 4 + method;
  const escapeCode = (1 << parameterBits) - 1;
  let start = taps;
  for (let end = partFrames; end <= frames; end += partFrames) {
    const parameter = <i32>bits.read(parameterBits);
    const at = samples + sizeof<Sample>() * start;
    if (parameter == escapeCode) readVerbatim<Sample>(bits, at, end - start, bits.read(5));
    else bits.readRice<Sample>(at, end - start, parameter);
    if (bits.left < 0) return false;
    start = end;
  }
  return true;
}

/** Unrolled by four, since the overhead of the loop takes most of the time otherwise. */
function addPrediction<Sample>(from: usize, to: usize, taps: i32, shift: i64): void {
  const bytes = sizeof<Sample>();
  const end = coefficients + 8 * <usize>taps;
  for (; from < to; from += bytes) {
    let sum: i64 = 0;
    let at = from;
    for (let factor = coefficients; factor < end; factor += 32) {
      sum +=
        load<i64>(factor) * load<Sample>(at - bytes) +
        load<i64>(factor, 8) * load<Sample>(at - 2 * bytes) +
        load<i64>(factor, 16) * load<Sample>(at - 3 * bytes) +
        load<i64>(factor, 24) * load<Sample>(at - 4 * bytes);
      at -= 4 * bytes;
    }
    store<Sample>(from, load<Sample>(from) + <Sample>(sum >> shift));
  }
}
