/** Decodes a sample of the telephone codecs μ-law and A-law (G.711). */
export function decodeMuLaw(byte: number): number {
  const code = ~byte & 0xff;
  const magnitude = (((code & 15) * 8 + 132) << ((code >> 4) & 7)) - 132;
  return (code & 0x80 ? -magnitude : magnitude) / 32768;
}

export function decodeALaw(byte: number): number {
  const code = byte ^ 0x55;
  const exponent = (code >> 4) & 7;
  const mantissa = (code & 15) * 16;
  const magnitude = exponent === 0 ? mantissa + 8 : (mantissa + 264) << (exponent - 1);
  return (code & 0x80 ? magnitude : -magnitude) / 32768;
}

export const muLawSamples = Float32Array.from({ length: 256 }, (_, byte) => decodeMuLaw(byte));
export const aLawSamples = Float32Array.from({ length: 256 }, (_, byte) => decodeALaw(byte));
