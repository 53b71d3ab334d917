import { getUint64, viewOf } from './bytes';
import { readChunks, riffSignatures } from './chunks';
import { readExtended80 } from './extended80';
import { readFlacInfo } from './flac-info';
import { id3TagSize } from './id3';
import { readInfoFrame } from './mp3-info-frame';
import { findFrame, type MpegFrame, parseMpegFrameHeader } from './mpeg-frame';
import { fourCc, latin1Text } from './text';
import { mpegTags } from './wav-reader';

/** The properties of a file for lists. Absent: unknown. */
export interface ProbedAudio {
  /** The name of the format, such as "WAV" or "Opus". Empty: unknown. */
  readonly format: string;
  readonly sampleRate?: number;
  readonly channels?: number;
  readonly bitDepth?: number;
  /** In seconds. */
  readonly duration?: number;
}

/** Reads a range of a file. The result is shorter at the end of the file. */
export type ReadBytes = (start: number, end: number) => Promise<Uint8Array>;

const windowBytes = 65536;

/**
 * Reads the format, sample rate and duration of an audio file by one or two short reads. Throws if a header is
 * truncated.
 */
export async function probeAudioFile(fileBytes: number, read: ReadBytes): Promise<ProbedAudio> {
  const head = await read(0, Math.min(fileBytes, windowBytes));
  const start = fourCc(head, 0);
  const form = fourCc(head, 8);
  if (riffSignatures.includes(start) && form === 'WAVE') return probeWav(head, fileBytes);
  if (start === 'FORM' && (form === 'AIFF' || form === 'AIFC')) return probeAiff(head);
  if (start === 'OggS') return probeOgg(head, fileBytes, read);
  if (fourCc(head, 4) === 'ftyp') return probeMp4(head, fileBytes, read);
  if (start === '\x1a\x45\xdf\xa3') {
    return { format: latin1Text(head.subarray(0, 64)).includes('webm') ? 'WebM' : 'Matroska' };
  }
  const flac = readFlacInfo(head);
  if (!flac) return probeMp3(head, fileBytes, read);
  const { frames, ...info } = flac;
  return { format: 'FLAC', ...info, ...durationOf(frames, info.sampleRate) };
}

/** Returns a duration in seconds, or nothing if the header contains invalid numbers. */
function durationOf(amount: number, perSecond: number): { duration?: number } {
  return amount > 0 && perSecond > 0 ? { duration: amount / perSecond } : {};
}

function probeWav(head: Uint8Array, fileBytes: number): ProbedAudio {
  const view = viewOf(head);
  let info: ProbedAudio = { format: 'WAV' };
  let bytesPerSecond = 0;
  for (const { id, start, size, declaredSize } of readChunks(head, true)) {
    if (id === 'fmt ' && size >= 16) {
      const sampleRate = view.getUint32(start + 4, true);
      const isMpeg = mpegTags.includes(view.getUint16(start, true));
      // For MPEG audio, a block is longer than a sample.
      bytesPerSecond = isMpeg
        ? view.getUint32(start + 8, true)
        : sampleRate * (view.getUint16(start + 12, true) || 1);
      info = {
        format: 'WAV',
        sampleRate,
        channels: view.getUint16(start + 2, true),
        bitDepth: view.getUint16(start + 14, true),
      };
    }
    if (id === 'data')
      return { ...info, ...durationOf(Math.min(declaredSize, fileBytes - start), bytesPerSecond) };
  }
  return info;
}

function probeAiff(head: Uint8Array): ProbedAudio {
  const view = viewOf(head);
  for (const { id, start, size } of readChunks(head, false)) {
    if (id !== 'COMM' || size < 18) continue;
    const sampleRate = Math.round(readExtended80(head, start + 8));
    return {
      format: 'AIFF',
      sampleRate,
      channels: view.getUint16(start),
      bitDepth: view.getUint16(start + 6),
      ...durationOf(view.getUint32(start + 2), sampleRate),
    };
  }
  return { format: 'AIFF' };
}

/** The offset of the first packet, after a page header with one segment. */
const oggPacketAt = 28;
const oggPageBytes = 27;

async function probeOgg(head: Uint8Array, fileBytes: number, read: ReadBytes): Promise<ProbedAudio> {
  const packet = head.subarray(oggPacketAt);
  const view = viewOf(packet);
  const start = latin1Text(packet.subarray(0, 8));
  const isOpus = start === 'OpusHead';
  if (!isOpus && !start.startsWith('\x01vorbis')) return { format: 'Ogg' };
  const sampleRate = view.getUint32(12, true) || 48000;
  const preSkip = isOpus ? view.getUint16(10, true) : 0;
  const tail = fileBytes <= head.length ? head : await read(fileBytes - windowBytes, fileBytes);
  return {
    format: isOpus ? 'Opus' : 'Vorbis',
    sampleRate,
    channels: packet[isOpus ? 9 : 11],
    // Opus granule positions are always at 48 kHz.
    ...durationOf(lastGranule(tail) - preSkip, isOpus ? 48000 : sampleRate),
  };
}

/** Returns the granule position of the last Ogg page on which a packet ends. 0: none. */
export function lastGranule(tail: Uint8Array): number {
  const view = viewOf(tail);
  for (let at = tail.length - oggPageBytes; at >= 0; at--) {
    if (tail[at] !== 0x4f || fourCc(tail, at) !== 'OggS') continue;
    const granule = Number(view.getBigInt64(at + 6, true));
    if (granule > 0) return granule;
  }
  return 0;
}

const mp4Formats: Readonly<Record<string, string>> = { M4A: 'AAC', M4B: 'AAC', qt: 'MOV' };

/** The maximum number of boxes to skip before `moov`. There are rarely more than three. */
const maxBoxes = 16;

async function probeMp4(head: Uint8Array, fileBytes: number, read: ReadBytes): Promise<ProbedAudio> {
  const format = mp4Formats[fourCc(head, 8).trim()] ?? 'MP4';
  for (let at = 0, passed = 0; at + 16 <= fileBytes && passed < maxBoxes; passed++) {
    // Most boxes before `moov` are small, and already in the buffer.
    const box =
      at + 64 <= head.length ? head.subarray(at) : await read(at, Math.min(fileBytes, at + windowBytes));
    if (fourCc(box, 4) === 'moov') return { format, ...movieDuration(box) };
    const size = viewOf(box).getUint32(0);
    const boxBytes = size === 1 ? getUint64(viewOf(box), 8) : size;
    if (boxBytes < 8) break;
    at += boxBytes;
  }
  return { format };
}

function movieDuration(movie: Uint8Array): { duration?: number } {
  const at = latin1Text(movie).indexOf('mvhd') + 4;
  if (at < 4) return {};
  const view = viewOf(movie);
  return movie[at] === 1
    ? durationOf(getUint64(view, at + 24), view.getUint32(at + 20))
    : durationOf(view.getUint32(at + 16), view.getUint32(at + 12));
}

const frameSearchBytes = 8192;

async function probeMp3(head: Uint8Array, fileBytes: number, read: ReadBytes): Promise<ProbedAudio> {
  const tagEnd = id3TagSize(head);
  // Cover art may be longer than the first read.
  const inHead = tagEnd + frameSearchBytes <= head.length || fileBytes <= head.length;
  const audio = inHead
    ? head.subarray(tagEnd)
    : await read(tagEnd, Math.min(fileBytes, tagEnd + windowBytes));
  const found = findFrame(audio, 0, frameSearchBytes, parseMpegFrameHeader);
  if (!found) return { format: '' };
  const { at, frame } = found;
  const { sampleRate, channels } = frame;
  const frames = declaredFrames(audio, at, frame);
  const duration = frames
    ? (frames * frame.samples) / sampleRate
    : ((fileBytes - tagEnd - at) * 8) / (frame.bitrate * 1000);
  return { format: 'MP3', sampleRate, channels, duration };
}

/** Returns the number of frames that a Xing, Info or VBRI header declares. 0: none. */
function declaredFrames(audio: Uint8Array, at: number, frame: MpegFrame): number {
  const info = readInfoFrame(audio, at, frame);
  if (info) return info.frames;
  return fourCc(audio, at + 36) === 'VBRI' ? viewOf(audio).getUint32(at + 50) : 0;
}
