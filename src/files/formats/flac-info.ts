import { viewOf } from './bytes';
import { fourCc } from './text';

export interface FlacInfo {
  readonly sampleRate: number;
  readonly channels: number;
  readonly bitDepth: number;
  /** Per channel; 0 when the encoder did not know. */
  readonly frames: number;
}

export function isFlacFile(bytes: Uint8Array): boolean {
  return fourCc(bytes, 0) === 'fLaC';
}

/** What a FLAC file says about itself in its first block, or null when it is none. */
export function readFlacInfo(bytes: Uint8Array): FlacInfo | null {
  if (bytes.length < 26 || !isFlacFile(bytes)) return null;
  const view = viewOf(bytes);
  // 20 bits of rate, 3 of channels, 5 of bit depth, 36 of length.
  const packed = view.getUint32(18);
  return {
    sampleRate: packed >>> 12,
    channels: ((packed >> 9) & 7) + 1,
    bitDepth: ((packed >> 4) & 31) + 1,
    frames: (packed & 15) * 2 ** 32 + view.getUint32(22),
  };
}
