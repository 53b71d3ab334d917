import { readBytes, viewOf } from '../formats/bytes';
import { readFlacPosition } from '../formats/flac-frame';
import { type FlacInfo, readFlacInfo } from '../formats/flac-info';
import { id3TagSize } from '../formats/id3';
import type { StreamInfo, TimedPiece } from './file-messages';
import { balancedPieceSize } from './piece-size';

/** A native FLAC file, and the offset of its first frame. */
export interface FlacStream extends FlacInfo {
  readonly file: Blob;
  readonly audioStart: number;
  /** The block size in samples per channel, or its maximum. */
  readonly blockFrames: number;
}

/** The size of the signature and the STREAMINFO block. */
const headBytes = 42;
const maxHeaderBytes = 32;

/** The flag of the last metadata block. */
const lastBlock = 0x80;
const maxBlockType = 6;

const minBitDepth = 4;

/** Opens a native FLAC file. Null: another format, or an invalid header. */
export async function openFlacStream(file: Blob): Promise<FlacStream | null> {
  const read = (at: number, count: number) => readBytes(file, at, at + count);
  const start = id3TagSize(await read(0, 10));
  const head = await read(start, headBytes);
  const info = readFlacInfo(head);
  const blockFrames = info && viewOf(head).getUint16(10);
  if (!info?.sampleRate || !blockFrames || info.bitDepth < minBitDepth) return null;
  // If the metadata blocks are damaged, the decoder skips them like damaged audio while it searches for frames.
  const audioStart = (await findBlocksEnd(file, start + headBytes, head[4])) ?? start + headBytes;
  return { ...info, file, audioStart, blockFrames };
}

/** A limit for damaged files. */
const maxBlocks = 256;

/** Returns the end of the metadata blocks. `at` is the end of the first one. Null: damaged. */
async function findBlocksEnd(file: Blob, at: number, firstType: number): Promise<number | null> {
  let type = firstType;
  for (let count = 1; type < lastBlock; count++) {
    const block = await readBytes(file, at, at + 4);
    type = block[0];
    // Type 0 (STREAMINFO) is only valid for the first block.
    const isKnown = type % lastBlock > 0 && type % lastBlock <= maxBlockType;
    if (block.length < 4 || count === maxBlocks || !isKnown) return null;
    at += 4 + (viewOf(block).getUint32(0) & 0xffffff);
  }
  return at > file.size ? null : at;
}

/** The size of a piece: about ten seconds, or a minute of quiet music and silence. */
const pieceBytes = 2 ** 21;
const minPieceBytes = 2 ** 13;
const pieceSeconds = 60;

/** Divides a FLAC file at arbitrary bytes, since the decoder finds the next frame and its position. */
export async function readFlacPieces(
  stream: FlacStream,
  emit: (piece: TimedPiece) => Promise<unknown>,
): Promise<Pick<StreamInfo, 'start' | 'length' | 'isTruncated' | 'empty'>> {
  const { file, audioStart, sampleRate, channels, bitDepth, blockFrames, frames } = stream;
  const audioBytes = file.size - audioStart;
  if (audioBytes === 0 && frames === 0)
    return { start: 0, length: {}, isTruncated: false, empty: { sampleRate, channels } };
  const seconds = frames / sampleRate;
  const minuteBytes = (audioBytes * pieceSeconds) / seconds || pieceBytes;
  const maxBytes = Math.min(pieceBytes, Math.max(minPieceBytes, minuteBytes));
  const step = Math.ceil(balancedPieceSize(audioBytes, maxBytes));
  for (let start = audioStart; start < file.size; start += step) {
    const end = Math.min(start + step, file.size);
    await emit({
      piece: { kind: 'flac', file, start, end, sampleRate, channels, bitDepth, blockFrames },
      gap: 0,
      followsDamage: false,
      duration: 0,
      fraction: end / file.size,
    });
  }
  const firstFrame = await readBytes(file, audioStart, audioStart + maxHeaderBytes);
  const position = readFlacPosition(firstFrame, blockFrames) ?? 0;
  return { start: -position / sampleRate, length: { total: seconds }, isTruncated: false };
}
