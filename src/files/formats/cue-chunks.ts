import type { MarkerType } from '../../core/documents/markers';
import { ByteWriter, joinBytes, viewOf } from './bytes';
import { buildChunk, readChunks } from './chunks';
import type { MarkerData } from './decoded-audio';
import { chunkText, fourCc, utf8Bytes } from './text';

const cuePointBytes = 24;

/** More markers than anybody sets. The window would be busy for long with the millions that a damaged file may hold. */
const maxMarkers = 2 ** 16;

/** What a labelled text says that its marker is for. Other programs know the first one alone, as a range. */
const purposes: readonly (readonly [type: MarkerType, purpose: string])[] = [
  ['cue', 'rgn '],
  ['cd', 'cdtr'],
  ['cart', 'cart'],
  ['subclip', 'subc'],
];
const purposeOf = new Map(purposes);
const typeOf = new Map(purposes.map(([type, purpose]) => [purpose, type]));

/** What a file knows about a marker beside its place. */
export type MarkerLabel = Omit<MarkerData, 'start'>;

/**
 * A WAV file's markers. Their places lie in the body of its "cue " chunk; what else is known about them, in
 * those of its LIST chunks of type adtl.
 */
export function readCueMarkers(cue: Uint8Array, lists: readonly Uint8Array[]): MarkerData[] {
  const points = readCuePoints(cue);
  const labels = readLabels(
    points.map(({ id }) => id),
    lists,
  );
  return points.map(({ id, start }) => ({ start, ...labels.get(id)! }));
}

/** What lists of labels say about the markers with these ids. */
export function readLabels(ids: readonly number[], lists: readonly Uint8Array[]): Map<number, MarkerLabel> {
  const labels = new Map(
    ids.map((id) => [id, { duration: 0, name: '', description: '', type: 'cue' as MarkerType }]),
  );
  for (const list of lists) {
    for (const { id, body } of readChunks(list, true, 4)) {
      const label = body.length >= 4 && labels.get(viewOf(body).getUint32(0, true));
      if (!label) continue;
      if (id === 'labl') label.name = chunkText(body.subarray(4));
      if (id === 'note') label.description = chunkText(body.subarray(4));
      if (id !== 'ltxt' || body.length < 8) continue;
      label.duration = viewOf(body).getUint32(4, true);
      const type = typeOf.get(fourCc(body, 8));
      if (type && type !== 'cue') label.type = type;
    }
  }
  return labels;
}

function readCuePoints(cue: Uint8Array): { id: number; start: number }[] {
  if (cue.length < 4) return [];
  const view = viewOf(cue);
  const present = Math.floor((cue.length - 4) / cuePointBytes);
  const count = Math.min(view.getUint32(0, true), present, maxMarkers);
  return Array.from({ length: count }, (_, i) => {
    const at = 4 + i * cuePointBytes;
    return { id: view.getUint32(at, true), start: view.getUint32(at + 20, true) };
  });
}

/** Both chunks for a list of markers. */
export function buildCueChunks(markers: readonly MarkerData[]): Uint8Array<ArrayBuffer> {
  const cue = new ByteWriter('little-endian').u32(markers.length);
  markers.forEach(({ start }, index) => {
    cue
      .u32(index + 1)
      .u32(start)
      .name('data')
      .u32(0)
      .u32(0)
      .u32(start);
  });
  return joinBytes([buildChunk('cue ', cue.finish()), buildChunk('LIST', buildLabelList(markers))]);
}

/**
 * The body of the list that says all but the markers' places. The first marker has the id 1. All names come first:
 * some programs stop reading at the first label of another kind.
 */
export function buildLabelList(markers: readonly MarkerLabel[]): Uint8Array<ArrayBuffer> {
  const list = new ByteWriter('little-endian').name('adtl');
  markers.forEach(({ name }, index) => list.bytes(buildLabel('labl', index + 1, name)));
  markers.forEach(({ duration, description, type }, index) => {
    const id = index + 1;
    if (description) list.bytes(buildLabel('note', id, description));
    if (duration) list.bytes(buildRange(id, duration, 'cue'));
    if (type !== 'cue') list.bytes(buildRange(id, duration, type));
  });
  return list.finish();
}

function buildRange(cueId: number, duration: number, type: MarkerType): Uint8Array<ArrayBuffer> {
  const body = new ByteWriter('little-endian').u32(cueId).u32(duration).name(purposeOf.get(type)!).zeros(8);
  return buildChunk('ltxt', body.finish());
}

function buildLabel(chunkId: string, cueId: number, text: string): Uint8Array<ArrayBuffer> {
  const body = new ByteWriter('little-endian').u32(cueId).bytes(utf8Bytes(`${text}\0`));
  return buildChunk(chunkId, body.finish());
}
