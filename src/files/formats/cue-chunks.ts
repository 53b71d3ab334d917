import { ByteWriter, joinBytes, viewOf } from './bytes';
import { buildChunk, readChunks } from './chunks';
import type { MarkerData } from './decoded-audio';
import { chunkText, utf8Bytes } from './text';

const cuePointBytes = 24;

/** More markers than anybody sets. The window would be busy for long with the millions that a damaged file may hold. */
const mostMarkers = 2 ** 16;

/**
 * A WAV file's markers. Their places lie in the body of its "cue " chunk; what else is known about them, in
 * those of its LIST chunks of type adtl.
 */
export function readCueMarkers(cue: Uint8Array, lists: readonly Uint8Array[]): MarkerData[] {
  const points = readCuePoints(cue);
  const labels = new Map(points.map(({ id }) => [id, { duration: 0, name: '', description: '' }]));
  for (const list of lists) {
    for (const { id, body } of readChunks(list, true, 4)) {
      const label = body.length >= 4 && labels.get(viewOf(body).getUint32(0, true));
      if (!label) continue;
      if (id === 'labl') label.name = chunkText(body.subarray(4));
      if (id === 'note') label.description = chunkText(body.subarray(4));
      if (id === 'ltxt' && body.length >= 8) label.duration = viewOf(body).getUint32(4, true);
    }
  }
  return points.map(({ id, start }) => ({ start, type: 'cue', ...labels.get(id)! }));
}

function readCuePoints(cue: Uint8Array): { id: number; start: number }[] {
  if (cue.length < 4) return [];
  const view = viewOf(cue);
  const present = Math.floor((cue.length - 4) / cuePointBytes);
  const count = Math.min(view.getUint32(0, true), present, mostMarkers);
  return Array.from({ length: count }, (_, i) => {
    const at = 4 + i * cuePointBytes;
    return { id: view.getUint32(at, true), start: view.getUint32(at + 20, true) };
  });
}

/** Both chunks for a list of markers. */
export function buildCueChunks(markers: readonly MarkerData[]): Uint8Array<ArrayBuffer> {
  const cue = new ByteWriter('little-endian').u32(markers.length);
  const list = new ByteWriter('little-endian').name('adtl');
  markers.forEach(({ start, duration, name, description }, index) => {
    const id = index + 1;
    cue.u32(id).u32(start).name('data').u32(0).u32(0).u32(start);
    list.bytes(buildLabel('labl', id, name));
    if (description) list.bytes(buildLabel('note', id, description));
    if (duration) {
      const range = new ByteWriter('little-endian').u32(id).u32(duration).name('rgn ').zeros(8);
      list.bytes(buildChunk('ltxt', range.finish()));
    }
  });
  return joinBytes([buildChunk('cue ', cue.finish()), buildChunk('LIST', list.finish())]);
}

function buildLabel(chunkId: string, cueId: number, text: string): Uint8Array<ArrayBuffer> {
  const body = new ByteWriter('little-endian').u32(cueId).bytes(utf8Bytes(`${text}\0`));
  return buildChunk(chunkId, body.finish());
}
