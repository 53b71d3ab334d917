import type { AudioDocument } from '../../audio/audio-document';
import type { MetadataRecord } from '../../audio/state';
import type { DocumentSource } from '../../core/documents/document';
import { isRecord } from '../../core/prefs';
import type { MarkerData } from '../formats/decoded-audio';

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
  /** Of the samples' file. */
  readonly bytes: number;
}

/** Of the samples' file, before its first sample. */
export const headerBytes = 44;

/** The size of a document's samples as a file of 32-bit floats. */
export function autosaveBytes({
  length,
  channelCount,
}: Pick<AudioDocument, 'length' | 'channelCount'>): number {
  return headerBytes + length * channelCount * 4;
}

export function buildAutosaveRecord(document: AudioDocument, key: string, session: string): AutosaveRecord {
  const { state, info, source } = document;
  return {
    version: 1,
    key,
    session,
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
    savedAt: Date.now(),
    bytes: autosaveBytes(document),
  };
}

/** Whether what a file held is a record. Keys become file names, so they hold nothing but letters, digits and hyphens. */
export function isAutosaveRecord(value: unknown): value is AutosaveRecord {
  if (!isRecord(value) || value.version !== 1) return false;
  const { key, sampleRate, channels, frames } = value;
  return (
    typeof key === 'string' &&
    /^[a-z\d-]+$/i.test(key) &&
    Number(sampleRate) > 0 &&
    Number(channels) > 0 &&
    Number.isFinite(frames)
  );
}

/**
 * Which of the documents are written in one pass: the smallest first, as long as they fit together. One that does not
 * fit now comes in a later pass, unless it is larger than the whole budget.
 */
export function pickAutosaveDocuments(documents: readonly AudioDocument[], budget: number): AudioDocument[] {
  let left = budget;
  return documents
    .toSorted((one, other) => autosaveBytes(one) - autosaveBytes(other))
    .filter((document) => {
      const fits = autosaveBytes(document) <= left;
      if (fits) left -= autosaveBytes(document);
      return fits;
    });
}
