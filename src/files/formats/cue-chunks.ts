import type { MarkerType } from '../../core/documents/markers';
import { ByteWriter, joinBytes, viewOf } from './bytes';
import { buildChunk, readChunks } from './chunks';
import type { MarkerData } from './decoded-audio';
import { fourCc, terminatedText, utf8Bytes } from './text';

const cuePointBytes = 24;

/** A limit for damaged files, which may declare millions of markers and block the page. */
const maxMarkers = 2 ** 16;

/** The purpose ids of labelled text chunks (ltxt). Other programs only know the first one, for ranges. */
const purposes: readonly (readonly [type: MarkerType, purpose: string])[] = [
  ['cue', 'rgn '],
  ['cd', 'cdtr'],
  ['cart', 'cart'],
  ['subclip', 'subc'],
];
const purposeOf = new Map(purposes);
const typeOf = new Map(purposes.map(([type, purpose]) => [purpose, type]));

/** The properties of a marker without its position. */
export type MarkerLabel = Omit<MarkerData, 'start'>;

/** Parses the markers of a WAV file. Positions are in the "cue " chunk, everything else in LIST chunks of type adtl. */
export function readCueMarkers(cue: Uint8Array, lists: readonly Uint8Array[]): MarkerData[] {
  const points = readCuePoints(cue);
  const labels = readLabels(
    points.map(({ id }) => id),
    lists,
  );
  return points.map(({ id, start }) => ({ start, ...labels.get(id)! }));
}

/** Parses lists of labels, and returns the properties of the markers by id. */
export function readLabels(ids: readonly number[], lists: readonly Uint8Array[]): Map<number, MarkerLabel> {
  const labels = new Map(
    ids.map((id) => [id, { duration: 0, name: '', description: '', type: 'cue' as MarkerType }]),
  );
  for (const list of lists) {
    for (const { id, body } of readChunks(list, true, 4)) {
      const label = body.length >= 4 && labels.get(viewOf(body).getUint32(0, true));
      if (!label) continue;
      if (id === 'labl') label.name = terminatedText(body.subarray(4));
      if (id === 'note') label.description = terminatedText(body.subarray(4));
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

/** Builds both chunks for a list of markers. */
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
 * Builds the body of an adtl list, with ids from 1. All names come first, since some programs stop reading at the first
 * label of another type.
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
