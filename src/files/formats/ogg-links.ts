import { FileWindow } from './file-window';
import { firstPage } from './ogg-page';
import { fourCc } from './text';

const headerBytes = 27;
/** With the maximum number of lacing values. */
const maxHeaderBytes = headerBytes + 255;

/**
 * Splits a chained Ogg file into its links, such as the songs in a recording of internet radio. Each has its own
 * headers. Returns the file itself if it has a single link.
 */
export async function findOggLinks(file: Blob): Promise<Blob[]> {
  const starts: number[] = [];
  const window = new FileWindow(file);
  let followsFirstPage = false;
  for (let at = 0; at + headerBytes <= file.size; ) {
    const bytes = window.peek(at, maxHeaderBytes) ?? (await window.read(at, maxHeaderBytes));
    if (fourCc(bytes, 0) !== 'OggS') {
      if (at === 0) return [file];
      // After damage, the next page may start anywhere.
      const next = bytes.indexOf(0x4f, 1);
      at += next > 0 ? next : bytes.length;
      continue;
    }
    // Multiplexed streams, such as video and audio, start together.
    const isFirstPage = (bytes[5] & firstPage) !== 0;
    if (isFirstPage && !followsFirstPage) starts.push(at);
    followsFirstPage = isFirstPage;
    const segments = bytes.subarray(headerBytes, headerBytes + bytes[26]);
    at += segments.reduce((sum, size) => sum + size, headerBytes + segments.length);
  }
  if (starts.length < 2) return [file];
  return starts.map((start, i) => file.slice(start, starts[i + 1]));
}
