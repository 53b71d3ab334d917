import { FileWindow } from './file-window';
import { id3TagSize } from './id3';
import { readInfoFrame } from './mp3-info-frame';
import { findFrame, findStream, parseMpegFrameHeader } from './mpeg-frame';
import type { Stretch } from './stretches';
import { fourCc } from './text';

const headerBytes = 16;
const searchedBytes = 2 ** 20;

/**
 * The sound stretches of a plain MP3 or AAC stream. Its frames have no time stamps, so what is lost between two of
 * them is reckoned from its bytes.
 */
export async function findMpegStretches(file: Blob): Promise<Stretch[]> {
  const window = new FileWindow(file);
  const tagBytes = id3TagSize(await window.read(0, headerBytes));
  const stream = findStream(await window.read(tagBytes, searchedBytes));
  if (!stream) return [{ file, start: null }];
  const { parse, frame: first } = stream;
  const streamStart = tagBytes + stream.at;
  const stretches: Stretch[] = [];
  let stretchStart = 0;
  let start: number | null = null;
  // A first frame that only describes the stream has no sound.
  let frames = hasInfoFrame(await window.read(streamStart, searchedBytes)) ? -1 : 0;
  let lostBytes = 0;
  for (let at = streamStart; at < file.size; ) {
    const header = window.peek(at, headerBytes) ?? (await window.read(at, headerBytes));
    const frame = parse(header, 0);
    if (frame?.sampleRate === first.sampleRate) {
      at += frame.length;
      frames++;
      continue;
    }
    const tag = trailingTagBytes(header);
    const next = tag ? null : findFrame(await window.read(at, searchedBytes), 0, searchedBytes, parse);
    if (!tag && !next) break;
    const skipped = tag || next!.at;
    const lost = tag ? 0 : Math.round((skipped * frames) / (at - streamStart - lostBytes));
    if (lost > 0) {
      stretches.push({ file: file.slice(stretchStart, at), start });
      frames += lost;
      stretchStart = at + skipped;
      start = (frames * first.samples) / first.sampleRate;
    } else {
      lostBytes += skipped;
    }
    at += skipped;
  }
  return [...stretches, { file: stretches.length > 0 ? file.slice(stretchStart) : file, start }];
}

function hasInfoFrame(bytes: Uint8Array): boolean {
  const frame = parseMpegFrameHeader(bytes, 0);
  return frame !== null && readInfoFrame(bytes, 0, frame) !== null;
}

/** Files that were joined have tags between their sound. */
function trailingTagBytes(header: Uint8Array): number {
  return fourCc(header, 0).startsWith('TAG') ? 128 : id3TagSize(header);
}
