import { ByteWriter, viewOf } from './bytes';
import { type MpegFrame, parseMpegFrameHeader, sideInfoBytes } from './mpeg-frame';
import { fourCc } from './text';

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

  const header = buildHeader(firstHeader, tagEnd(first));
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

/** From its name to its last checksum. */
const tagBytes = 152;

function tagEnd(frame: MpegFrame): number {
  return 4 + sideInfoBytes(frame) + tagBytes;
}

/**
 * The header of the stream's own frames, since programs that know nothing of the tag tell the length by the first bit
 * rate that they meet. Only where such a frame is too short for the tag, it is the next rate that has room.
 */
function buildHeader(streamHeader: Uint8Array, neededBytes: number): Uint8Array {
  const header = streamHeader.slice(0, 4);
  header[1] |= 1;
  header[2] &= 0xfc;
  while (parseMpegFrameHeader(header, 0)!.length < neededBytes) header[2] += 0x10;
  return header;
}

/** What the silent first frame of an MP3 stream tells. */
export interface Mp3Info {
  /** Frames that follow it; 0 when it doesn't say. */
  readonly frames: number;
  /** Samples a channel that went into the stream, where it says so. */
  readonly samples?: number;
}

/** Encoders that say how much silence they have put around the sound. */
const gaplessEncoders = ['LAME', 'Lavf', 'Lavc'];

/** Where the mark of such a frame stands, for each kind of stream, and the marks. */
const tagOffsets = [13, 21, 36];
const tagNames = ['Xing', 'Info', 'VBRI'];

/** Whether an MP3 frame only describes its stream. Files that were joined have some in their middle. */
export function isInfoFrame(frame: Uint8Array): boolean {
  return tagOffsets.some((at) => tagNames.includes(fourCc(frame, at)));
}

/** Null when the frame at that byte is not such a frame. */
export function readInfoFrame(bytes: Uint8Array, at: number, frame: MpegFrame): Mp3Info | null {
  const tagAt = at + 4 + sideInfoBytes(frame);
  if (!['Xing', 'Info'].includes(fourCc(bytes, tagAt))) return null;
  const view = viewOf(bytes);
  const fields = view.getUint32(tagAt + 4);
  const frames = fields & 1 ? view.getUint32(tagAt + 8) : 0;
  const fieldBytes = [4, 4, 100, 4].reduce((sum, size, bit) => sum + (fields & (1 << bit) ? size : 0), 0);
  const encoderAt = tagAt + 8 + fieldBytes;
  if (!frames || !gaplessEncoders.includes(fourCc(bytes, encoderAt))) return { frames };
  // Twelve bits for the silence before the sound, and twelve for that after it.
  const silence = view.getUint32(encoderAt + 20) & 0xffffff;
  const samples = frames * frame.samples - (silence >> 12) - (silence & 0xfff);
  return samples < 0 ? { frames } : { frames, samples };
}
