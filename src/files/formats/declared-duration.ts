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
import { readInfoFrame } from './mp3-info-frame';
import { editedDuration, readMovie } from './mp4-movie';
import { findFrame, parseMpegFrameHeader } from './mpeg-frame';
import { opusPreSkip } from './opus-head';
import { fourCc } from './text';

/** What a file says about the length of its sound, in seconds. Only what it tells is set. */
export interface DeclaredDuration {
  /** Where the sound ends within the last packets, which encoders fill up. */
  readonly end?: number;
  /** What the last packet holds after that end, where the file tells only this. */
  readonly padding?: number;
  /** What a total file would hold. */
  readonly total?: number;
}

const searchedBytes = 65536;

/** Reads what the file that a track is from says about its length. `last` is the track's last packet. */
export async function readDeclaredDuration(
  file: Blob,
  track: InputAudioTrack,
  last: Packet,
): Promise<DeclaredDuration> {
  switch (await track.input.getFormat()) {
    case MP3:
      return dropEarlyEnd(await mp3Duration(file), last);
    case OGG:
      return dropEarlyEnd(await oggDuration(file, track), last);
    case FLAC:
      return flacDuration(await track.getDecoderConfig());
    case MP4:
    case QTFF:
      return mp4Duration(file, track, last);
    case MATROSKA:
    case WEBM:
      return matroskaDuration(file, last);
    default:
      return {};
  }
}

/** Whether a file says that it was saved without any sound. One that ends before its sound begins is cut off. */
export async function containsNoAudio(file: Blob, track: InputAudioTrack): Promise<boolean> {
  const format = await track.input.getFormat();
  if (format === OGG) return (await oggDuration(file, track)).end === 0;
  // The box of its sound is there, at the end, and empty. It may follow others that are not.
  const end = await readBytes(file, file.size - 8);
  const endsEmpty = format === MP4 && viewOf(end).getUint32(0) === end.length && fourCc(end, 4) === 'mdat';
  return endsEmpty && !(await new EncodedPacketSink(track).getFirstPacket());
}

/** In seconds. Streams that were joined state the end of one of them, and more than this lies behind it. */
const maxPadding = 1;

function dropEarlyEnd({ end, ...length }: DeclaredDuration, last: Packet): DeclaredDuration {
  const isLastEnd = end !== undefined && last.timestamp + last.duration - end < maxPadding;
  return isLastEnd ? { ...length, end } : length;
}

function flacDuration(config: AudioDecoderConfig | null): DeclaredDuration {
  const info = config?.description && readFlacInfo(config.description as Uint8Array);
  return info ? { total: info.frames / info.sampleRate } : {};
}

async function oggDuration(file: Blob, track: InputAudioTrack): Promise<DeclaredDuration> {
  const config = await track.getDecoderConfig();
  const granule = lastGranule(await readBytes(file, file.size - searchedBytes));
  if (!config?.description || granule <= 0) return {};
  const preSkip = config.codec === 'opus' ? opusPreSkip(config.description as Uint8Array) : 0;
  return { end: (granule - preSkip) / config.sampleRate };
}

async function mp3Duration(file: Blob): Promise<DeclaredDuration> {
  const tagBytes = id3TagSize(await readBytes(file, 0, 10));
  const bytes = await readBytes(file, tagBytes, tagBytes + searchedBytes);
  const first = findFrame(bytes, 0, searchedBytes, parseMpegFrameHeader);
  if (!first) return {};
  const info = readInfoFrame(bytes, first.at, first.frame);
  if (!info?.frames) return {};
  const { samples, sampleRate } = first.frame;
  const total = (info.samples ?? info.frames * samples) / sampleRate;
  return info.samples === undefined ? { total } : { total, end: total };
}

/** Times in a movie's edits are often rounded to this, while its packets tell the sample. */
const editTolerance = 0.001;

async function mp4Duration(file: Blob, track: InputAudioTrack, last: Packet): Promise<DeclaredDuration> {
  const lastEnd = last.timestamp + last.duration;
  const movie = await readMovie(file);
  const edited = (movie && editedDuration(movie)) ?? lastEnd;
  const total = await track.getDurationFromMetadata();
  const end = edited < lastEnd - editTolerance ? edited : lastEnd;
  return total === null ? { end } : { end, total: Math.min(total, edited) };
}

/** What follows the last packet, and how many of its bytes tell it from others. */
const discardPadding = [0x75, 0xa2];
const comparedBytes = 16;

/** Long enough for the index and the tags after the sound. */
const matroskaTail = 2 ** 20;

async function matroskaDuration(file: Blob, last: Packet): Promise<DeclaredDuration> {
  const tail = await readBytes(file, file.size - matroskaTail);
  const ending = last.data.subarray(-comparedBytes);
  let at = tail.lastIndexOf(ending[0]);
  while (at > 0 && !ending.every((byte, i) => tail[at + i] === byte))
    at = tail.lastIndexOf(ending[0], at - 1);
  at += ending.length;
  if (!discardPadding.every((byte, i) => tail[at + i] === byte)) return {};
  const nanoseconds = tail.subarray(at + 3, at + 3 + (tail[at + 2] & 15));
  const padding = nanoseconds.reduce((sum, byte) => sum * 256 + byte, 0) / 1e9;
  return padding < maxPadding ? { padding } : {};
}
