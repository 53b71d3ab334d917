/** The bytes that follow a frame's number, by the codes of its block size and sample rate. */
const blockSizeBytes: Readonly<Record<number, number>> = { 6: 1, 7: 2 };
const sampleRateBytes: Readonly<Record<number, number>> = { 12: 1, 13: 2, 14: 2 };

/** Longer than any frame. */
const searchedForNext = 2 ** 20;

/**
 * Where the first frame of a FLAC file begins at or after `from`; the file's end without one. Only frames of one
 * size are found, as encoders write them. The next frame must follow: one header alone may be chance.
 */
export function findFlacFrame(bytes: Uint8Array, from: number): number {
  for (let at = nextSync(bytes, from); at < bytes.length; at = nextSync(bytes, at + 1)) {
    const number = frameNumber(bytes, at);
    if (number < 0) continue;
    const end = at + searchedForNext;
    let next = nextSync(bytes, at + 1);
    while (next < end && frameNumber(bytes, next) !== number + 1) next = nextSync(bytes, next + 1);
    if (next < end) return at;
  }
  return bytes.length;
}

function nextSync(bytes: Uint8Array, from: number): number {
  let at = bytes.indexOf(0xff, from);
  while (at >= 0 && bytes[at + 1] !== 0xf8) at = bytes.indexOf(0xff, at + 1);
  return at < 0 ? bytes.length : at;
}

/** The number of the frame that begins at that byte, or -1 when none does. */
function frameNumber(bytes: Uint8Array, at: number): number {
  const numberAt = at + 4;
  // Written like a character in UTF-8: the leading ones tell how many bytes there are.
  const ones = Math.clz32(~(bytes[numberAt] << 24));
  const numberBytes = Math.max(1, ones);
  let number = bytes[numberAt] & (0x7f >> ones);
  for (let i = 1; i < numberBytes; i++) number = number * 64 + (bytes[numberAt + i] & 63);
  const extra = (blockSizeBytes[bytes[at + 2] >> 4] ?? 0) + (sampleRateBytes[bytes[at + 2] & 15] ?? 0);
  const end = numberAt + numberBytes + extra;
  return end < bytes.length && checksum(bytes.subarray(at, end)) === bytes[end] ? number : -1;
}

function checksum(bytes: Uint8Array): number {
  let sum = 0;
  for (const byte of bytes) {
    sum ^= byte;
    for (let bit = 0; bit < 8; bit++) sum = ((sum << 1) ^ (sum & 0x80 ? 0x07 : 0)) & 0xff;
  }
  return sum;
}
