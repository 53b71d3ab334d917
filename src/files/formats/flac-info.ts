import { viewOf } from './bytes';
import { fourCc } from './text';

export interface FlacInfo {
  readonly sampleRate: number;
  readonly channels: number;
  readonly bitDepth: number;
  /** 0: unknown. */
  readonly frames: number;
}

export function isFlacFile(bytes: Uint8Array): boolean {
  return fourCc(bytes, 0) === 'fLaC';
}

/** Parses the STREAMINFO block of a FLAC file. Null: not a FLAC file. */
export function readFlacInfo(bytes: Uint8Array): FlacInfo | null {
  if (bytes.length < 26 || !isFlacFile(bytes)) return null;
  const view = viewOf(bytes);
  // Bit fields: 20 for the sample rate, 3 for channels, 5 for the bit depth, 36 for the length.
  const packed = view.getUint32(18);
  return {
    sampleRate: packed >>> 12,
    channels: ((packed >> 9) & 7) + 1,
    bitDepth: ((packed >> 4) & 31) + 1,
    frames: (packed & 15) * 2 ** 32 + view.getUint32(22),
  };
}
