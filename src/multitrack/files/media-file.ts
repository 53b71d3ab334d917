import { encodeAudio } from '../../files/export/encode-audio';
import type { SessionMedia } from '../../session/format';

/** A session's own copy of a source: 32-bit float, bit for bit what its clips play. */
export function encodeMedia(
  { channels, sampleRate, notes }: Omit<SessionMedia, 'id' | 'file'>,
  signal?: AbortSignal,
): Promise<Blob> {
  const format = { format: 'wav', sampleRate, channels: channels.length, bitDepth: 32 } as const;
  const hasNotes = notes !== undefined;
  const options = { ...format, dither: 'none', settings: {}, markers: hasNotes, meta: hasNotes } as const;
  return encodeAudio({ ...notes, channels, sampleRate }, options, { signal });
}
