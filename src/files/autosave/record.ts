import type { AudioDocument } from '../../audio/audio-document';
import type { MetadataRecord } from '../../audio/state';
import type { DocumentSource } from '../../core/documents/document';
import { isRecord } from '../../core/setting-validators';
import type { MarkerData } from '../formats/decoded-audio';
import type { SampleLayout } from './sample-files';

/** What stands beside the autosaved samples, so that a document can be made of them again. */
export interface AutosaveRecord {
  readonly version: 1;
  /** Names the files. */
  readonly key: string;
  /** The tab that wrote them. */
  readonly session: string;
  readonly docId: string;
  readonly name: string;
  readonly sampleRate: number;
  readonly channels: number;
  readonly frames: number;
  readonly bitDepth: number;
  readonly format: string;
  readonly exportOptions: unknown;
  readonly source: DocumentSource;
  readonly markers: readonly MarkerData[];
  readonly meta: MetadataRecord;
  /** In milliseconds since 1970. */
  readonly savedAt: number;
  readonly bytes: number;
  /** Where the samples are. Absent: in one file of that name, as those of a take. */
  readonly layout?: SampleLayout;
  /** The copies of earlier pages that the document came back from, which this one stands in for. */
  readonly replaces?: readonly EarlierCopy[];
}

export type EarlierCopy = Pick<AutosaveRecord, 'key' | 'savedAt'>;

/** Of the samples' file, before its first sample. */
export const headerBytes = 44;

/** The size of a document's samples as a file of 32-bit floats. */
export function autosaveBytes({
  length,
  channelCount,
}: Pick<AudioDocument, 'length' | 'channelCount'>): number {
  return headerBytes + length * channelCount * 4;
}

let latest = 0;

/** Now, to tell which of a page's copies is newer: it never goes back, though the clock is set. */
export function copyTime(): number {
  latest = Math.max(Date.now(), latest + 1);
  return latest;
}

export function buildAutosaveRecord(document: AudioDocument, key: string, tab: string): AutosaveRecord {
  const { state, info, source } = document;
  return {
    version: 1,
    key,
    session: tab,
    docId: document.id,
    name: document.name,
    sampleRate: document.sampleRate,
    channels: document.channelCount,
    frames: document.length,
    bitDepth: info.bitDepth,
    format: info.format,
    exportOptions: info.exportOptions ?? null,
    source: source.type === 'ombrix' ? source : { type: source.type },
    markers: state.markers.map(({ id: _, ...marker }) => marker),
    meta: state.meta,
    savedAt: copyTime(),
    bytes: autosaveBytes(document),
  };
}

/** Whether what a file held is a record. Keys become file names, so they hold nothing but letters, digits and hyphens. */
export function isAutosaveRecord(value: unknown): value is AutosaveRecord {
  if (!isRecord(value) || value.version !== 1) return false;
  const { key, sampleRate, channels, frames, layout, replaces = [] } = value;
  return (
    (layout === undefined || isLayout(layout, key)) &&
    isKey(key) &&
    Array.isArray(replaces) &&
    replaces.every((copy) => isRecord(copy) && isKey(copy.key)) &&
    Number(sampleRate) > 0 &&
    Number(channels) > 0 &&
    Number.isFinite(frames)
  );
}

function isKey(value: unknown): boolean {
  return typeof value === 'string' && /^[a-z\d-]+$/i.test(value);
}

/** Its files are the record's own, whatever else their names say. */
function isLayout(layout: unknown, key: unknown): boolean {
  if (!isRecord(layout) || !Array.isArray(layout.files) || !Array.isArray(layout.runs)) return false;
  const { files, runs } = layout;
  const isRun = (run: unknown) =>
    Array.isArray(run) && run.length === 3 && run.every((number) => Number.isInteger(number) && number >= 0);
  return (
    files.every((file) => typeof file === 'string' && /^\d+$/.test(file.replace(`${key}.`, ''))) &&
    runs.every(
      (channel) => Array.isArray(channel) && channel.every((run) => isRun(run) && run[0] < files.length),
    )
  );
}

/**
 * Which of the documents are written in one pass: the smallest first, as long as there is room for them together. One that
 * finds none now comes in a later pass, once there is.
 */
export function pickAutosaveDocuments(
  documents: readonly AudioDocument[],
  room: number,
  bytesOf: (document: AudioDocument) => number = autosaveBytes,
): AudioDocument[] {
  let left = room;
  return documents
    .toSorted((one, other) => bytesOf(one) - bytesOf(other))
    .filter((document) => {
      const fits = bytesOf(document) <= left;
      if (fits) left -= bytesOf(document);
      return fits;
    });
}
