import { viewOf } from './bytes';
import { findFlacFrame } from './flac-frame';
import { readFlacInfo } from './flac-info';
import { id3TagSize } from './id3';
import type { NextStretch } from './stretches';

/** The mark and the first block, with which every FLAC file begins. */
const headBytes = 42;

/** Frames are far shorter, and damage rarely longer. */
const searchedBytes = 2 ** 24;

/** Finds where a FLAC file goes on behind a damaged frame. Frames are numbered, which tells where they belong. */
export async function followFlac(file: Blob): Promise<NextStretch> {
  const read = async (at: number, count: number) =>
    new Uint8Array(await file.slice(at, at + count).arrayBuffer());
  const begin = id3TagSize(await read(0, 10));
  const head = await read(begin, headBytes);
  const info = readFlacInfo(head);
  if (!info) return async () => null;
  let soundAt = await findSound(read, begin + 4);
  // Nothing follows the first block of the files made here but frames.
  head[4] |= 0x80;
  const blockFrames = viewOf(head).getUint16(10);
  return async (passedBytes) => {
    const from = soundAt + passedBytes + 1;
    const frame = findFlacFrame(await read(from, searchedBytes));
    if (!frame) return null;
    soundAt = from + frame.at;
    const start = (frame.number * blockFrames) / info.sampleRate;
    return { file: new Blob([head, file.slice(soundAt)]), start };
  };
}

/** Where the frames begin, behind the blocks that describe them. */
async function findSound(read: (at: number, count: number) => Promise<Uint8Array>, firstBlock: number) {
  let at = firstBlock;
  for (let isLast = false; !isLast; ) {
    const block = await read(at, 4);
    if (block.length < 4) break;
    isLast = block[0] >= 0x80;
    at += 4 + (viewOf(block).getUint32(0) & 0xffffff);
  }
  return at;
}
