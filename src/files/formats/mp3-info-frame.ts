import { ByteWriter } from './bytes';
import { parseMpegFrameHeader, sideInfoBytes } from './mpeg-frame';

/** Samples of silence that the encoder puts before the audio. */
const encoderDelay = 576;

/** Frame, byte and seek tables and the quality are all there. */
const allFields = 15;

/**
 * The silent frame that goes before an MP3 stream of constant bit rate. It tells players how long the audio
 * really is; without it they play the encoder's silence too, and loops have a gap. Takes the stream's first four
 * bytes, its length, and the samples a channel that went into it. Null when no frame begins there.
 */
export function buildInfoFrame(
  firstHeader: Uint8Array,
  streamBytes: number,
  samples: number,
): Uint8Array<ArrayBuffer> | null {
  const first = parseMpegFrameHeader(firstHeader, 0);
  if (!first) return null;
  // Padding keeps the frames at this length on average, to the byte.
  const meanLength = ((first.samples / 8) * first.bitrate * 1000) / first.sampleRate;
  const frames = Math.round(streamBytes / meanLength);
  const padding = Math.min(4095, Math.max(0, frames * first.samples - encoderDelay - samples));

  const header = firstHeader.slice(0, 4);
  header[1] |= 1;
  header[2] = ((first.version === 1 ? 9 : 8) << 4) | (header[2] & 0x0c);
  const { length } = parseMpegFrameHeader(header, 0)!;
  const frame = new ByteWriter('big-endian')
    .bytes(header)
    .zeros(sideInfoBytes(first))
    .name('Info')
    .u32(allFields)
    .u32(frames)
    .u32(streamBytes + length)
    .bytes(Array.from({ length: 100 }, (_, percent) => Math.round((percent / 100) * 255)))
    .u32(0)
    .name('LAME3.100')
    .u8(1)
    .zeros(11)
    .bytes([encoderDelay >> 4, ((encoderDelay & 15) << 4) | (padding >> 8), padding & 255])
    .zeros(4)
    .u32(streamBytes + length);
  return frame.zeros(length - frame.length).finish();
}
