import { ByteWriter } from './bytes';

/** Header type flags. */
export const continuedPacket = 1;
export const firstPage = 2;
export const lastPage = 4;

/** The granule position of a page on which no packet ends. */
export const noPacketEnds = -1;

export const maxLacingValues = 255;

interface OggPage {
  readonly flags: number;
  /** The granule position: the number of samples up to the end of the last packet that ends on this page. */
  readonly granule: number;
  readonly serial: number;
  readonly sequence: number;
  readonly lacing: readonly number[];
  readonly body: readonly Uint8Array[];
}

/** Returns the lacing values of a packet: 255 for each full segment, then the rest, even if that is 0. */
export function lacingValues(packetBytes: number): number[] {
  return [...Array(Math.floor(packetBytes / 255)).fill(255), packetBytes % 255];
}

export function buildOggPage({
  flags,
  granule,
  serial,
  sequence,
  lacing,
  body,
}: OggPage): Uint8Array<ArrayBuffer> {
  const page = new ByteWriter('little-endian')
    .name('OggS')
    .bytes([0, flags])
    .u64(granule)
    .u32(serial)
    .u32(sequence)
    .u32(0)
    .u8(lacing.length)
    .bytes(lacing);
  for (const piece of body) page.bytes(piece);
  const bytes = page.finish();
  new DataView(bytes.buffer).setUint32(22, oggChecksum(bytes), true);
  return bytes;
}

const polynomial = 0x04c11db7;

/** Slicing-by-8: processes 8 bytes at a time, which is four times faster than one by one. */
const stride = 8;

/** Tables with the CRC of each byte followed by 0 to 7 zero bytes. Highest bit first, unlike in ZIP files. */
const crcTables = Array.from({ length: stride }, () => new Uint32Array(256));
for (let byte = 0; byte < 256; byte++) {
  let value = byte << 24;
  for (const table of crcTables) {
    for (let bit = 0; bit < 8; bit++) value = (value << 1) ^ (value < 0 ? polynomial : 0);
    table[byte] = value;
  }
}

/** Computes the CRC-32 of a page whose checksum field is 0. */
export function oggChecksum(bytes: Uint8Array): number {
  const [t0, t1, t2, t3, t4, t5, t6, t7] = crcTables;
  let sum = 0;
  let at = 0;
  for (; at + stride <= bytes.length; at += stride) {
    sum =
      t7[(sum >>> 24) ^ bytes[at]] ^
      t6[((sum >>> 16) & 0xff) ^ bytes[at + 1]] ^
      t5[((sum >>> 8) & 0xff) ^ bytes[at + 2]] ^
      t4[(sum & 0xff) ^ bytes[at + 3]] ^
      t3[bytes[at + 4]] ^
      t2[bytes[at + 5]] ^
      t1[bytes[at + 6]] ^
      t0[bytes[at + 7]];
  }
  for (; at < bytes.length; at++) sum = (sum << 8) ^ t0[(sum >>> 24) ^ bytes[at]];
  return sum >>> 0;
}
