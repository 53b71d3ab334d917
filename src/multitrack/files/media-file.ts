import { type EncodeControls, encodeAudio } from '../../files/export/encode-audio';
import type { SessionMedia } from '../../session/format';

/** A session's own copy of a source: 32-bit float, bit for bit what its clips play. */
export function encodeMedia(
  { channels, sampleRate, fileState }: Omit<SessionMedia, 'id' | 'file'>,
  controls?: EncodeControls,
): Promise<Blob> {
  const format = { format: 'wav', sampleRate, channels: channels.length, bitDepth: 32 } as const;
  const isWhole = fileState !== undefined;
  const options = { ...format, dither: 'none', settings: {}, markers: isWhole, meta: isWhole } as const;
  return encodeAudio({ ...fileState, channels, sampleRate }, options, controls);
}
