import { readBytes, viewOf } from '../formats/bytes';
import { readFlacPosition } from '../formats/flac-frame';
import { type FlacInfo, readFlacInfo } from '../formats/flac-info';
import { id3TagSize } from '../formats/id3';
import type { SoundFacts, TimedPiece } from './file-messages';
import { evenPiece } from './piece-size';

/** A file of nothing but FLAC, and where its frames begin. */
export interface FlacStream extends FlacInfo {
  readonly file: Blob;
  readonly soundStart: number;
  /** In all frames but the last, or at most. */
  readonly blockFrames: number;
}

/** The mark and the first block, with which every FLAC file begins. */
const headBytes = 42;
const longestHeader = 32;

/** Marks the last one of the blocks that describe the sound. */
const lastBlock = 0x80;
const highestType = 6;

const leastBits = 4;

/** Null for any other file, and for one that says what cannot be. */
export async function openFlacStream(file: Blob): Promise<FlacStream | null> {
  const read = (at: number, count: number) => readBytes(file, at, at + count);
  const start = id3TagSize(await read(0, 10));
  const head = await read(start, headBytes);
  const info = readFlacInfo(head);
  const blockFrames = info && viewOf(head).getUint16(10);
  if (!info?.sampleRate || !blockFrames || info.bitDepth < leastBits) return null;
  // Frames are found behind anything, so where it is damaged what describes them may be passed like sound.
  const soundStart = (await findBlocksEnd(file, start + headBytes, head[4])) ?? start + headBytes;
  return { ...info, file, soundStart, blockFrames };
}

/** More than any file has: tags, pictures, seek points and room for more. */
const mostBlocks = 256;

/** Where the blocks end that describe the sound, of which the first one ends at `at`. Null where they lead nowhere. */
async function findBlocksEnd(file: Blob, at: number, firstType: number): Promise<number | null> {
  let type = firstType;
  for (let count = 1; type < lastBlock; count++) {
    const block = await readBytes(file, at, at + 4);
    type = block[0];
    // Only the first one is of type 0.
    const isKnown = type % lastBlock > 0 && type % lastBlock <= highestType;
    if (block.length < 4 || count === mostBlocks || !isKnown) return null;
    at += 4 + (viewOf(block).getUint32(0) & 0xffffff);
  }
  return at > file.size ? null : at;
}

/** So much of a file is decoded at a time: about ten seconds, and of quiet music and silence about a minute. */
const pieceBytes = 2 ** 21;
const leastBytes = 2 ** 13;
const pieceSeconds = 60;

/** Frames tell where they belong, so the file is cut anywhere and its threads find them. */
export async function readFlacPieces(
  stream: FlacStream,
  give: (piece: TimedPiece) => Promise<unknown>,
): Promise<Pick<SoundFacts, 'start' | 'length' | 'isCutOff' | 'empty'>> {
  const { file, soundStart, sampleRate, channels, bitDepth, blockFrames, frames } = stream;
  const soundBytes = file.size - soundStart;
  if (soundBytes === 0 && frames === 0)
    return { start: 0, length: {}, isCutOff: false, empty: { sampleRate, channels } };
  const seconds = frames / sampleRate;
  const minute = (soundBytes * pieceSeconds) / seconds || pieceBytes;
  const most = Math.min(pieceBytes, Math.max(leastBytes, minute));
  const step = Math.ceil(evenPiece(soundBytes, most));
  for (let start = soundStart; start < file.size; start += step) {
    const end = Math.min(start + step, file.size);
    await give({
      piece: { kind: 'flac', file, start, end, sampleRate, channels, bitDepth, blockFrames },
      gap: 0,
      isResumed: false,
      duration: 0,
      fraction: end / file.size,
    });
  }
  const firstFrame = await readBytes(file, soundStart, soundStart + longestHeader);
  const position = readFlacPosition(firstFrame, blockFrames) ?? 0;
  return { start: -position / sampleRate, length: { total: seconds }, isCutOff: false };
}
