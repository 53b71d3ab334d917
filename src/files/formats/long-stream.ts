import { aacPacketFrames } from './aac';
import { readAacTrack } from './aac-track';
import { findFlacFrame } from './flac-frame';
import { readFlacInfo } from './flac-info';
import { id3TagSize } from './id3';
import { Mp4AudioFile } from './mp4-writer';
import { findFrame, findStream } from './mpeg-frame';

/** A part of a compressed file, as a file of its own. */
export interface StreamPiece {
  readonly file: Blob;
  /** Samples at its start that nobody is to hear, or that the piece before has given already. */
  readonly skipped: number;
}

export interface LongStream {
  /** What the pieces give together, or a little more. */
  readonly samples: number;
  /** Made as they are asked for. */
  readonly pieces: Iterable<StreamPiece>;
}

/** About twenty-five minutes. Browsers decode no more than a few times that in one go, and need much memory for it. */
const longestWhole = 2 ** 26;

/** About three minutes. */
const usualPiece = 2 ** 23;

/**
 * Cuts a long MP3, AAC or FLAC file into pieces that decode to the same samples as the whole. Null for a short
 * file, and for one that cannot be cut.
 */
export function cutLongStream(
  bytes: Uint8Array<ArrayBuffer>,
  longest = longestWhole,
  pieceSamples = usualPiece,
): LongStream | null {
  for (const cut of [cutFlac, cutMp4, cutFrames]) {
    const stream = cut(bytes, pieceSamples);
    if (stream) return stream.samples > longest ? stream : null;
  }
  return null;
}

function cutFlac(bytes: Uint8Array<ArrayBuffer>, pieceSamples: number): LongStream | null {
  const samples = readFlacInfo(bytes)?.frames;
  return samples ? { samples, pieces: flacPieces(bytes, Math.ceil(samples / pieceSamples)) } : null;
}

/** Frames need nothing of those before them, only the first block of the file. */
function* flacPieces(bytes: Uint8Array<ArrayBuffer>, count: number): Generator<StreamPiece> {
  const header = bytes.slice(0, 42);
  // Nothing follows it now but frames, and fewer than it says.
  header[4] |= 0x80;
  header[21] &= 0xf0;
  header.fill(0, 22, 26);
  for (let piece = 1, start = 0; start < bytes.length; piece++) {
    const end = findFlacFrame(bytes, Math.max(start, Math.floor((bytes.length * piece) / count)));
    const frames = bytes.subarray(start, end);
    if (end > start) yield { file: new Blob(start > 0 ? [header, frames] : [frames]), skipped: 0 };
    start = end;
  }
}

function cutMp4(bytes: Uint8Array<ArrayBuffer>, pieceSamples: number): LongStream | null {
  const track = readAacTrack(bytes);
  if (!track) return null;
  const { packets, priming, ...format } = track;
  const build = (first: number, end: number) => {
    const file = new Mp4AudioFile({ ...format, frames: (end - first) * aacPacketFrames });
    for (const packet of packets.slice(first, end)) file.add(packet);
    return new Blob(file.finish());
  };
  return cutPackets(packets.length, aacPacketFrames, pieceSamples, build, priming);
}

/** Plain streams of MP3 or AAC. */
function cutFrames(bytes: Uint8Array<ArrayBuffer>, pieceSamples: number): LongStream | null {
  const stream = findStream(bytes, id3TagSize(bytes));
  if (!stream) return null;
  const starts: number[] = [];
  for (let next: Pick<typeof stream, 'at' | 'frame'> | null = stream; next; ) {
    starts.push(next.at);
    next = findFrame(bytes, next.at + next.frame.length, bytes.length, stream.parse);
  }
  const build = (first: number, end: number) => new Blob([bytes.subarray(starts[first], starts[end])]);
  return cutPackets(starts.length, stream.frame.samples, pieceSamples, build);
}

/** Packets that a piece repeats, so that its decoder is where it would be after all that came before. */
const warmUpPackets = 10;

function cutPackets(
  count: number,
  packetSamples: number,
  pieceSamples: number,
  build: (first: number, end: number) => Blob,
  priming = 0,
): LongStream {
  const step = Math.ceil(pieceSamples / packetSamples);
  function* pieces(): Generator<StreamPiece> {
    for (let at = 0; at < count; at += step) {
      const first = Math.max(0, at - warmUpPackets);
      const skipped = at === 0 ? priming : (at - first) * packetSamples;
      yield { file: build(first, Math.min(count, at + step)), skipped };
    }
  }
  return { samples: count * packetSamples - priming, pieces: pieces() };
}
