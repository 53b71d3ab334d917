import type { ReadingWatcher } from '../decode/packet-run';
import { continuedPacket } from './ogg-page';
import { readOggPages } from './ogg-page-reader';
import { latin1Text } from './text';

/**
 * Splits an Ogg file at damaged places into undamaged files, each with the headers of the stream. Granule positions
 * give the time of each part.
 */
export async function splitAtDamage(file: Blob, watcher: ReadingWatcher): Promise<Blob[]> {
  const parts: Blob[] = [];
  let headerEnd = 0;
  let start = 0;
  let end = 0;
  for await (const page of readOggPages(file, watcher)) {
    if (page.followsGap && end > start) parts.push(file.slice(start, end));
    // A packet that continues from a lost page would be decoded as a whole one.
    if (page.followsGap || start === end) start = page.flags & continuedPacket ? page.end : page.start;
    if (page.granule === 0 && parts.length === 0) headerEnd = page.end;
    end = page.end;
  }
  if (parts.length === 0) return [file];
  const headers = file.slice(0, headerEnd);
  const [first, ...others] = [...parts, file.slice(start, end)];
  return [first, ...others.map((part) => new Blob([headers, part]))];
}

/** The signature of FLAC in Ogg. The first packet has it before the usual FLAC signature. */
const flacSignature = '\x7fFLAC';
const flacHeaderBytes = 9;

/** Extracts a FLAC stream from an Ogg file. Null: another type of stream. */
export async function unwrapOggFlac(file: Blob, watcher: ReadingWatcher): Promise<Blob | null> {
  const packets: Uint8Array<ArrayBuffer>[] = [];
  for await (const { start, body } of readOggPages(file, watcher)) {
    if (packets.length > 0) {
      packets.push(body);
      continue;
    }
    // The first page is missing, or belongs to another codec.
    if (start > 0 || !latin1Text(body.subarray(0, flacSignature.length)).startsWith(flacSignature))
      return null;
    packets.push(body.subarray(flacHeaderBytes));
  }
  return packets.length > 0 ? new Blob(packets) : null;
}
