import { readBytes, viewOf } from '../formats/bytes';
import { FileWindow } from '../formats/file-window';
import { id3TagSize } from '../formats/id3';
import { isInfoFrame } from '../formats/mp3-info-frame';
import { findFrame, findStream, type MpegStream } from '../formats/mpeg-frame';
import { fourCc, latin1Text } from '../formats/text';
import type { Packet, PacketBatch, ReadingWatcher } from './packet-run';

/** So much is cut into frames at a time. */
const batchBytes = 2 ** 18;
const searchedBytes = 2 ** 20;
const apeHeaderBytes = 32;

/** A plain MP3 or AAC stream in a file. Null for files of any other kind. */
export async function openMpegStream(file: Blob): Promise<MpegStream | null> {
  const head = await readBytes(file, 0, 10);
  const start = id3TagSize(head);
  const stream = findStream(await readBytes(file, start, start + searchedBytes));
  return stream ? { ...stream, at: start + stream.at } : null;
}

/**
 * The packets of a plain MP3 or AAC stream, the first of which belongs at `start`. They have no time stamps, so what is
 * lost between two of them is reckoned from its bytes.
 */
export async function* readMpegPackets(
  file: Blob,
  { at: streamStart, frame: { sampleRate, samples }, parse }: MpegStream,
  start: number,
  watcher: ReadingWatcher,
): AsyncGenerator<PacketBatch> {
  const window = new FileWindow(file);
  const duration = samples / sampleRate;
  const parseAlike: typeof parse = (bytes, at) => {
    const frame = parse(bytes, at);
    return frame?.sampleRate === sampleRate ? frame : null;
  };
  /** So far, heard and lost. */
  let frames = 0;
  let frameBytes = 0;
  let isResumed = false;
  for (let at = streamStart; at < file.size; ) {
    const bytes = await window.read(at, batchBytes);
    const packets: Packet[] = [];
    let end = 0;
    for (let frame = parseAlike(bytes, 0); frame; frame = parseAlike(bytes, end)) {
      const data = bytes.subarray(end, end + frame.length);
      if (data.length < frame.length) break;
      end += frame.length;
      if (isInfoFrame(data)) continue;
      packets.push({ data, timestamp: start + frames * duration, duration });
      frameBytes += frame.length;
      frames++;
    }
    at += end;
    watcher.onRead(at);
    if (packets.length > 0) {
      yield { packets, isResumed };
      isResumed = false;
    }
    if (end > 0) continue;
    const tag = trailingTagBytes(bytes);
    const skipped = tag || (await findNextFrame(file, window, at, parseAlike));
    if (!skipped) {
      // Sound of another rate, a frame that is cut off, or a hole up to the end. Less may only fill the file up.
      if (parse(bytes, 0) || file.size - at > searchedBytes) watcher.onBreak();
      return;
    }
    at += skipped;
    const lost = tag ? 0 : Math.round((skipped * frames) / (frameBytes || skipped));
    if (lost === 0) continue;
    isResumed = true;
    frames += lost;
    frameBytes += skipped;
  }
}

/** How many bytes on the sound goes on; 0 where none follows. Memory cards and broken downloads leave holes of megabytes. */
async function findNextFrame(
  { size }: Blob,
  window: FileWindow,
  start: number,
  parse: MpegStream['parse'],
): Promise<number> {
  for (let at = start; at < size; at += searchedBytes) {
    // With the frame behind one that begins at the end.
    const bytes = await window.read(at, searchedBytes + batchBytes);
    const found = findFrame(bytes, 0, searchedBytes, parse);
    if (found) return at + found.at - start;
  }
  return 0;
}

/** Files that were joined have tags between their sound. */
function trailingTagBytes(bytes: Uint8Array): number {
  if (fourCc(bytes, 0).startsWith('TAG')) return 128;
  if (bytes.length >= apeHeaderBytes && latin1Text(bytes.subarray(0, 8)) === 'APETAGEX')
    return apeHeaderBytes + viewOf(bytes).getUint32(12, true);
  return id3TagSize(bytes);
}
