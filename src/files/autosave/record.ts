import type { AudioDocument } from '../../audio/audio-document';
import type { MetadataRecord } from '../../audio/state';
import type { DocumentSource } from '../../core/documents/document';
import { isRecord } from '../../core/setting-validators';
import type { MarkerData } from '../formats/decoded-audio';
import type { SampleLayout } from './sample-files';

/** Everything but the samples that is needed to recover a document. */
export interface AutosaveRecord {
  readonly version: 1;
  /** The prefix of the file names. */
  readonly key: string;
  /** The id of the tab that wrote the files. */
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
  /**
   * The size of the samples with a WAV header. The file of a take ends with the last frame of its document, but may start
   * before the first one. If it starts later, the document begins with silence.
   */
  readonly bytes: number;
  /** The location of the samples. Absent: in the single file of a take. */
  readonly layout?: SampleLayout;
  /** The copies of earlier pages that the document was recovered from, which this copy replaces. */
  readonly replaces?: readonly EarlierCopy[];
}

export type EarlierCopy = Pick<AutosaveRecord, 'key' | 'savedAt'>;

/** The size of the header of a take's WAV file. */
export const headerBytes = 44;

/** The size of a document's samples as 32-bit floats, with the WAV header. */
export function autosaveBytes({
  length,
  channelCount,
}: Pick<AudioDocument, 'length' | 'channelCount'>): number {
  return headerBytes + length * channelCount * 4;
}

let lastTime = 0;

/**
 * Returns the current time, but always a later one than the last call (monotonic), even if the system clock is set
 * back. Used to order copies.
 */
export function monotonicTime(): number {
  lastTime = Math.max(Date.now(), lastTime + 1);
  return lastTime;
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
    savedAt: monotonicTime(),
    bytes: autosaveBytes(document),
  };
}

/** Validates a stored record. Keys are used as file names, so they may only contain letters, digits and hyphens. */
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

/** Also validates that all files belong to the record's key. */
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
 * Selects the documents to write in one pass: the smallest first, as long as they fit into `availableBytes`. The others
 * wait for a later pass.
 */
export function pickAutosaveDocuments(
  documents: readonly AudioDocument[],
  availableBytes: number,
  bytesOf: (document: AudioDocument) => number = autosaveBytes,
): AudioDocument[] {
  let remaining = availableBytes;
  return documents
    .toSorted((one, other) => bytesOf(one) - bytesOf(other))
    .filter((document) => {
      const fits = bytesOf(document) <= remaining;
      if (fits) remaining -= bytesOf(document);
      return fits;
    });
}
