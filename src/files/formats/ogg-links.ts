import { FileWindow } from './file-window';
import { firstPage } from './ogg-page';
import { fourCc } from './text';

const headerBytes = 27;
/** With as many lengths of segments as there can be. */
const maxHeaderBytes = headerBytes + 255;

/**
 * The files that were joined to an Ogg file, as recordings of internet radio are for each song: every one has headers,
 * a beginning and an end of its own. A file that was never joined is its only one.
 */
export async function findOggLinks(file: Blob): Promise<Blob[]> {
  const starts: number[] = [];
  const window = new FileWindow(file);
  let isBeginning = false;
  for (let at = 0; at + headerBytes <= file.size; ) {
    const bytes = window.peek(at, maxHeaderBytes) ?? (await window.read(at, maxHeaderBytes));
    if (fourCc(bytes, 0) !== 'OggS') {
      if (at === 0) return [file];
      // Behind a damaged place, the next page may begin anywhere.
      const next = bytes.indexOf(0x4f, 1);
      at += next > 0 ? next : bytes.length;
      continue;
    }
    // Several streams, such as a picture and its sound, begin together.
    const begins = (bytes[5] & firstPage) !== 0;
    if (begins && !isBeginning) starts.push(at);
    isBeginning = begins;
    const segments = bytes.subarray(headerBytes, headerBytes + bytes[26]);
    at += segments.reduce((sum, size) => sum + size, headerBytes + segments.length);
  }
  if (starts.length < 2) return [file];
  return starts.map((start, i) => file.slice(start, starts[i + 1]));
}
