import { readBytes } from './bytes';
import { id3TagSize } from './id3';
import { readInfoFrame } from './mp3-info-frame';
import { findFrame, parseMpegFrameHeader } from './mpeg-frame';

/** Enough frames to distinguish a constant bit rate from a variable one. */
const searchedBytes = 2 ** 17;

/** Returns the bit rate of an MP3 file in kbit/s: the average over the first seconds if it varies. Null: not MP3. */
export async function readMp3Bitrate(file: Blob): Promise<number | null> {
  const start = id3TagSize(await readBytes(file, 0, 10));
  const bytes = await readBytes(file, start, start + searchedBytes);
  const first = findFrame(bytes, 0, bytes.length, parseMpegFrameHeader);
  if (!first) return null;
  let at = first.at + (readInfoFrame(bytes, first.at, first.frame) ? first.frame.length : 0);
  let sum = 0;
  let frames = 0;
  for (let frame = parseMpegFrameHeader(bytes, at); frame; frame = parseMpegFrameHeader(bytes, at)) {
    sum += frame.bitrate;
    frames++;
    at += frame.length;
  }
  return frames > 0 ? sum / frames : first.frame.bitrate;
}
