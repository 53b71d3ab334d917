import {
  EncodedPacketSink,
  FLAC,
  type InputAudioTrack,
  MATROSKA,
  MP3,
  MP4,
  OGG,
  QTFF,
  WEBM,
} from 'mediabunny';
import type { Packet } from '../decode/packet-run';
import { readBytes, viewOf } from './bytes';
import { readFlacInfo } from './flac-info';
import { lastGranule } from './header-probe';
import { id3TagSize } from './id3';
import { editedDuration, readMovie } from './movie';
import { readInfoFrame } from './mp3-info-frame';
import { findFrame, parseMpegFrameHeader } from './mpeg-frame';
import { opusPreSkip } from './opus-head';
import { fourCc } from './text';

/** What a file says about the length of its sound, in seconds. Only what it tells is set. */
export interface StatedLength {
  /** Where the sound ends within the last packets, which encoders fill up. */
  readonly end?: number;
  /** What the last packet holds after that end, where the file tells only this. */
  readonly padding?: number;
  /** What a whole file would hold. */
  readonly whole?: number;
}

const searchedBytes = 65536;

/** Reads what the file that a track is from says about its length. `last` is the track's last packet. */
export async function readStatedLength(
  file: Blob,
  track: InputAudioTrack,
  last: Packet,
): Promise<StatedLength> {
  switch (await track.input.getFormat()) {
    case MP3:
      return trustEnd(await mp3Length(file), last);
    case OGG:
      return trustEnd(await oggLength(file, track), last);
    case FLAC:
      return flacLength(await track.getDecoderConfig());
    case MP4:
    case QTFF:
      return mp4Length(file, track, last);
    case MATROSKA:
    case WEBM:
      return matroskaLength(file, last);
    default:
      return {};
  }
}

/** Whether a file says that it was saved without any sound. One that ends before its sound begins is cut off. */
export async function holdsNoSound(file: Blob, track: InputAudioTrack): Promise<boolean> {
  const format = await track.input.getFormat();
  if (format === OGG) return (await oggLength(file, track)).end === 0;
  // The box of its sound is there, at the end, and empty. It may follow others that are not.
  const end = await readBytes(file, file.size - 8);
  const endsEmpty = format === MP4 && viewOf(end).getUint32(0) === end.length && fourCc(end, 4) === 'mdat';
  return endsEmpty && !(await new EncodedPacketSink(track).getFirstPacket());
}

/** In seconds. Streams that were joined state the end of one of them, and more than this lies behind it. */
const longestPadding = 1;

function trustEnd({ end, ...length }: StatedLength, last: Packet): StatedLength {
  const isLastEnd = end !== undefined && last.timestamp + last.duration - end < longestPadding;
  return isLastEnd ? { ...length, end } : length;
}

function flacLength(config: AudioDecoderConfig | null): StatedLength {
  const info = config?.description && readFlacInfo(config.description as Uint8Array);
  return info ? { whole: info.frames / info.sampleRate } : {};
}

async function oggLength(file: Blob, track: InputAudioTrack): Promise<StatedLength> {
  const config = await track.getDecoderConfig();
  const granule = lastGranule(await readBytes(file, file.size - searchedBytes));
  if (!config?.description || granule <= 0) return {};
  const leadIn = config.codec === 'opus' ? opusPreSkip(config.description as Uint8Array) : 0;
  return { end: (granule - leadIn) / config.sampleRate };
}

async function mp3Length(file: Blob): Promise<StatedLength> {
  const tagBytes = id3TagSize(await readBytes(file, 0, 10));
  const bytes = await readBytes(file, tagBytes, tagBytes + searchedBytes);
  const first = findFrame(bytes, 0, searchedBytes, parseMpegFrameHeader);
  if (!first) return {};
  const info = readInfoFrame(bytes, first.at, first.frame);
  if (!info?.frames) return {};
  const { samples, sampleRate } = first.frame;
  const whole = (info.samples ?? info.frames * samples) / sampleRate;
  return info.samples === undefined ? { whole } : { whole, end: whole };
}

/** Times in a movie's edits are often rounded to this, while its packets tell the sample. */
const editTolerance = 0.001;

async function mp4Length(file: Blob, track: InputAudioTrack, last: Packet): Promise<StatedLength> {
  const lastEnd = last.timestamp + last.duration;
  const movie = await readMovie(file);
  const edited = (movie && editedDuration(movie)) ?? lastEnd;
  const whole = await track.getDurationFromMetadata();
  const end = edited < lastEnd - editTolerance ? edited : lastEnd;
  return whole === null ? { end } : { end, whole: Math.min(whole, edited) };
}

/** What follows the last packet, and how many of its bytes tell it from others. */
const discardPadding = [0x75, 0xa2];
const tellingBytes = 16;

/** Long enough for the index and the tags after the sound. */
const matroskaTail = 2 ** 20;

async function matroskaLength(file: Blob, last: Packet): Promise<StatedLength> {
  const tail = await readBytes(file, file.size - matroskaTail);
  const ending = last.data.subarray(-tellingBytes);
  let at = tail.lastIndexOf(ending[0]);
  while (at > 0 && !ending.every((byte, i) => tail[at + i] === byte))
    at = tail.lastIndexOf(ending[0], at - 1);
  at += ending.length;
  if (!discardPadding.every((byte, i) => tail[at + i] === byte)) return {};
  const nanoseconds = tail.subarray(at + 3, at + 3 + (tail[at + 2] & 15));
  const padding = nanoseconds.reduce((sum, byte) => sum * 256 + byte, 0) / 1e9;
  return padding < longestPadding ? { padding } : {};
}
