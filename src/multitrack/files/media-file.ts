import { encodeAudio } from '../../files/export/encode-audio';
import type { PoolSource } from '../../session/pool';

/** A session's own copy of a source: 32-bit float, bit for bit what its clips play. */
export function encodeMedia(
  { channels, sampleRate }: Pick<PoolSource, 'channels' | 'sampleRate'>,
  signal?: AbortSignal,
): Promise<Blob> {
  const format = { format: 'wav', sampleRate, channels: channels.length, bitDepth: 32 } as const;
  const options = { ...format, dither: 'none', settings: {}, markers: false, meta: false } as const;
  return encodeAudio({ channels, sampleRate }, options, { signal });
}
