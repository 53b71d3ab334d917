import { ByteWriter, viewOf } from './bytes';
import { type MpegFrame, parseMpegFrameHeader, sideInfoBytes } from './mpeg-frame';
import { fourCc } from './text';

/** Samples of silence that the encoder adds before the audio. */
const encoderDelay = 576;

/** Flags: frame count, byte count, seek table and quality are present. */
const allFields = 15;

/**
 * Builds the Info frame of an MP3 stream with constant bit rate. It contains the exact length, so that players skip the
 * silence that the encoder has added, and loops have no gap. Takes the stream's first four bytes, its length in bytes,
 * and the encoded samples per channel. Null: no valid frame header.
 */
export function buildInfoFrame(
  firstHeader: Uint8Array,
  streamBytes: number,
  samples: number,
): Uint8Array<ArrayBuffer> | null {
  const first = parseMpegFrameHeader(firstHeader, 0);
  if (!first) return null;
  // The average frame length, since some frames are padded by a byte.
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

/** The size of the tag from "Info" to its last checksum. */
const tagBytes = 152;

function tagEnd(frame: MpegFrame): number {
  return 4 + sideInfoBytes(frame) + tagBytes;
}

/**
 * Returns a header with the bit rate of the stream, because programs that ignore the tag compute the duration from the
 * first frame. If such a frame is too short for the tag, the next bit rate is used.
 */
function buildHeader(streamHeader: Uint8Array, neededBytes: number): Uint8Array {
  const header = streamHeader.slice(0, 4);
  header[1] |= 1;
  header[2] &= 0xfc;
  while (parseMpegFrameHeader(header, 0)!.length < neededBytes) header[2] += 0x10;
  return header;
}

/** The content of a Xing or Info frame. */
export interface Mp3Info {
  /** The number of frames after it. 0: unknown. */
  readonly frames: number;
  /** The exact number of samples per channel. Absent: unknown. */
  readonly samples?: number;
}

/** Encoders that write the exact length of the added silence. */
const gaplessEncoders = ['LAME', 'Lavf', 'Lavc'];

/** The possible offsets of the tag, which depend on the MPEG version and channels, and its names. */
const tagOffsets = [13, 21, 36];
const tagNames = ['Xing', 'Info', 'VBRI'];

/** Whether an MP3 frame only contains a Xing, Info or VBRI tag. Concatenated files have some in the middle. */
export function isInfoFrame(frame: Uint8Array): boolean {
  return tagOffsets.some((at) => tagNames.includes(fourCc(frame, at)));
}

/** Parses a Xing or Info frame. Null: not one. */
export function readInfoFrame(bytes: Uint8Array, at: number, frame: MpegFrame): Mp3Info | null {
  const tagAt = at + 4 + sideInfoBytes(frame);
  if (!['Xing', 'Info'].includes(fourCc(bytes, tagAt))) return null;
  const view = viewOf(bytes);
  const fields = view.getUint32(tagAt + 4);
  const frames = fields & 1 ? view.getUint32(tagAt + 8) : 0;
  const fieldBytes = [4, 4, 100, 4].reduce((sum, size, bit) => sum + (fields & (1 << bit) ? size : 0), 0);
  const encoderAt = tagAt + 8 + fieldBytes;
  if (!frames || !gaplessEncoders.includes(fourCc(bytes, encoderAt))) return { frames };
  // 12 bits for the silence before the audio, and 12 for that after it.
  const silence = view.getUint32(encoderAt + 20) & 0xffffff;
  const samples = frames * frame.samples - (silence >> 12) - (silence & 0xfff);
  return samples < 0 ? { frames } : { frames, samples };
}
