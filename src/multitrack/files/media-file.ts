import { type EncodeControls, encodeAudio } from '../../files/export/encode-audio';
import type { SessionMedia } from '../../session/format';

/** Encodes the media file of a source: lossless, as 32-bit float. */
export function encodeMedia(
  { channels, sampleRate, fileState }: Omit<SessionMedia, 'id' | 'file'>,
  controls?: EncodeControls,
): Promise<Blob> {
  const format = { format: 'wav', sampleRate, channels: channels.length, bitDepth: 32 } as const;
  const hasFileState = fileState !== undefined;
  const options = {
    ...format,
    dither: 'none',
    settings: {},
    markers: hasFileState,
    meta: hasFileState,
  } as const;
  return encodeAudio({ ...fileState, channels, sampleRate }, options, controls);
}
