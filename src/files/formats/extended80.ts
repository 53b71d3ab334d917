import { ByteWriter, viewOf } from './bytes';

/** Reads an 80-bit extended float, the format of the sample rate in AIFF files. */
export function readExtended80(bytes: Uint8Array, at: number): number {
  const view = viewOf(bytes);
  const signAndExponent = view.getUint16(at);
  const exponent = (signAndExponent & 0x7fff) - 16383;
  const size = view.getUint32(at + 2) * 2 ** (exponent - 31) + view.getUint32(at + 6) * 2 ** (exponent - 63);
  return signAndExponent & 0x8000 ? -size : size;
}

export function buildExtended80(value: number): Uint8Array<ArrayBuffer> {
  if (value === 0) return new Uint8Array(10);
  const exponent = Math.floor(Math.log2(value));
  const mantissa = (value / 2 ** exponent) * 2 ** 31;
  const high = Math.floor(mantissa);
  return new ByteWriter('big-endian')
    .u16(exponent + 16383)
    .u32(high)
    .u32((mantissa - high) * 2 ** 32)
    .finish();
}
