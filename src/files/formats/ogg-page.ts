import { ByteWriter } from './bytes';

/** Header type flags. */
export const continuedPacket = 1;
export const firstPage = 2;
export const lastPage = 4;

/** The granule position of a page on which no packet ends. */
export const noPacketEnds = -1;

export const mostLacingValues = 255;

interface OggPage {
  readonly flags: number;
  /** Samples that are decoded once the last packet that ends here is. */
  readonly granule: number;
  readonly serial: number;
  readonly sequence: number;
  readonly lacing: readonly number[];
  readonly body: readonly Uint8Array[];
}

/** A packet's length in the page header: full segments of 255 bytes, then the rest, even when that is none. */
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
  new DataView(bytes.buffer).setUint32(22, checksum(bytes), true);
  return bytes;
}

const polynomial = 0x04c11db7;

/** What the checksum makes of each byte; highest bit first, unlike the one in ZIP files. */
const remainders = Uint32Array.from({ length: 256 }, (_, byte) => {
  let value = byte << 24;
  for (let bit = 0; bit < 8; bit++) value = (value << 1) ^ (value < 0 ? polynomial : 0);
  return value;
});

/** Of a whole page whose own checksum is 0. */
export function checksum(bytes: Uint8Array): number {
  let sum = 0;
  for (const byte of bytes) sum = (sum << 8) ^ remainders[(sum >>> 24) ^ byte];
  return sum >>> 0;
}
