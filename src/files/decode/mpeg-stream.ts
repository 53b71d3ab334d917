import { readBytes, viewOf } from '../formats/bytes';
import { FileWindow } from '../formats/file-window';
import { id3TagSize } from '../formats/id3';
import { isInfoFrame } from '../formats/mp3-info-frame';
import { findFrame, findStream, type MpegStream } from '../formats/mpeg-frame';
import { fourCc, latin1Text } from '../formats/text';
import type { Packet, PacketBatch, ReadingWatcher } from './packet-run';

/** Bytes to parse at a time. */
const batchBytes = 2 ** 18;
const searchedBytes = 2 ** 20;
const apeHeaderBytes = 32;

/** Finds a plain MP3 or AAC stream in a file. Null: another format. */
export async function openMpegStream(file: Blob): Promise<MpegStream | null> {
  const head = await readBytes(file, 0, 10);
  const start = id3TagSize(head);
  const stream = findStream(await readBytes(file, start, start + searchedBytes));
  return stream ? { ...stream, at: start + stream.at } : null;
}

/**
 * Demuxes a plain MP3 or AAC stream whose first packet starts at `start`. Packets have no timestamps, so the duration
 * of damaged parts is estimated from their size.
 */
export async function* readMpegPackets(
  file: Blob,
  { at: streamStart, frame: { sampleRate, samples }, parse }: MpegStream,
  start: number,
  watcher: ReadingWatcher,
): AsyncGenerator<PacketBatch> {
  const window = new FileWindow(file);
  const duration = samples / sampleRate;
  const parseSameRate: typeof parse = (bytes, at) => {
    const frame = parse(bytes, at);
    return frame?.sampleRate === sampleRate ? frame : null;
  };
  /** The number of packets so far, including lost ones. */
  let frames = 0;
  let frameBytes = 0;
  let followsDamage = false;
  for (let at = streamStart; at < file.size; ) {
    const bytes = await window.read(at, batchBytes);
    const packets: Packet[] = [];
    let end = 0;
    for (let frame = parseSameRate(bytes, 0); frame; frame = parseSameRate(bytes, end)) {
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
      yield { packets, followsDamage };
      followsDamage = false;
    }
    if (end > 0) continue;
    const tag = trailingTagBytes(bytes);
    const skipped = tag || (await findNextFrame(file, window, at, parseSameRate));
    if (!skipped) {
      // A different sample rate, a truncated frame or a long damaged end. A short rest is only padding.
      if (parse(bytes, 0) || file.size - at > searchedBytes) watcher.onTruncated();
      return;
    }
    at += skipped;
    const lost = tag ? 0 : Math.round((skipped * frames) / (frameBytes || skipped));
    if (lost === 0) continue;
    followsDamage = true;
    frames += lost;
    frameBytes += skipped;
  }
}

/**
 * Returns the distance to the next frame. 0: none. Memory cards and incomplete downloads can leave gaps of megabytes.
 */
async function findNextFrame(
  { size }: Blob,
  window: FileWindow,
  start: number,
  parse: MpegStream['parse'],
): Promise<number> {
  for (let at = start; at < size; at += searchedBytes) {
    // Includes the frame after one that starts at the end of the search.
    const bytes = await window.read(at, searchedBytes + batchBytes);
    const found = findFrame(bytes, 0, searchedBytes, parse);
    if (found) return at + found.at - start;
  }
  return 0;
}

/** Returns the size of a tag, which concatenated files have between their audio. 0: no tag. */
function trailingTagBytes(bytes: Uint8Array): number {
  if (fourCc(bytes, 0).startsWith('TAG')) return 128;
  if (bytes.length >= apeHeaderBytes && latin1Text(bytes.subarray(0, 8)) === 'APETAGEX')
    return apeHeaderBytes + viewOf(bytes).getUint32(12, true);
  return id3TagSize(bytes);
}
