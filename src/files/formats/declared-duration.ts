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
import { describePcmCodec } from '../decode/pcm-packets';
import { readBytes, viewOf } from './bytes';
import { readFlacInfo } from './flac-info';
import { lastGranule } from './header-probe';
import { id3TagSize } from './id3';
import { readInfoFrame } from './mp3-info-frame';
import { editedDuration, readMovie } from './mp4-movie';
import { findFrame, parseMpegFrameHeader } from './mpeg-frame';
import { opusPreSkip } from './opus-head';
import { fourCc } from './text';

/** The duration that a file declares for its audio, in seconds. Absent: not declared. */
export interface DeclaredDuration {
  /** The end of the audio, without the padding that encoders add to fill the last packet. */
  readonly end?: number;
  /**
   * The padding of the last packet. If the end is declared as well, the one that leaves more audio counts: a recorder's
   * clock may run slower than its sound.
   */
  readonly padding?: number;
  /** The duration of the complete file. Truncated files contain less. */
  readonly total?: number;
}

const searchedBytes = 65536;

/** Reads the duration that the file of a track declares. `last` is the track's last packet. */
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

/** Whether a file was saved without audio. False for one that was truncated before its first packet. */
export async function containsNoAudio(file: Blob, track: InputAudioTrack): Promise<boolean> {
  const format = await track.input.getFormat();
  if (format === OGG) return (await oggDuration(file, track)).end === 0;
  // An empty media box at the end. Recordings may have one, too, after other media boxes with packets.
  const lastHeader = await readBytes(file, file.size - 8);
  const endsWithEmptyMedia =
    format === MP4 &&
    viewOf(lastHeader).getUint32(0) === lastHeader.length &&
    fourCc(lastHeader, 4) === 'mdat';
  return endsWithEmptyMedia && !(await new EncodedPacketSink(track).getFirstPacket());
}

/**
 * The maximum padding in seconds. If more audio follows a declared end, the file consists of concatenated streams, and
 * the end is that of the first one.
 */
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

/** In seconds. Edit lists are often rounded to milliseconds, while packet times are exact to the sample. */
const editTolerance = 0.001;

async function mp4Duration(file: Blob, track: InputAudioTrack, last: Packet): Promise<DeclaredDuration> {
  const lastEnd = last.timestamp + last.duration;
  const movie = await readMovie(file);
  const editedEnd = (movie && editedDuration(movie)) ?? lastEnd;
  if (editedEnd < lastEnd - editTolerance) return { end: editedEnd };
  const codec = (await track.getCodec()) ?? '';
  // Lossless codecs store a shorter last packet without padding.
  if (codec === 'flac' || describePcmCodec(codec)) return {};
  const previous = await new EncodedPacketSink(track).getPacket(last.timestamp - editTolerance);
  const packetDuration = previous?.duration ?? Number.POSITIVE_INFINITY;
  return { end: lastEnd, padding: Math.max(0, packetDuration - last.duration) };
}

/** The id of the DiscardPadding element, which follows the last packet. */
const discardPaddingId = [0x75, 0xa2];
/** The number of bytes at the end of the last packet that identify it. */
const comparedBytes = 16;

/** The part at the end of a file that contains the last packet, and cues and tags after it. */
const matroskaTailBytes = 2 ** 20;

async function matroskaDuration(file: Blob, last: Packet): Promise<DeclaredDuration> {
  const tail = await readBytes(file, file.size - matroskaTailBytes);
  const lastBytes = last.data.subarray(-comparedBytes);
  let at = tail.lastIndexOf(lastBytes[0]);
  while (at > 0 && !lastBytes.every((byte, i) => tail[at + i] === byte))
    at = tail.lastIndexOf(lastBytes[0], at - 1);
  at += lastBytes.length;
  if (!discardPaddingId.every((byte, i) => tail[at + i] === byte)) return {};
  const nanoseconds = tail.subarray(at + 3, at + 3 + (tail[at + 2] & 15));
  const padding = nanoseconds.reduce((sum, byte) => sum * 256 + byte, 0) / 1e9;
  return padding < maxPadding ? { padding } : {};
}
