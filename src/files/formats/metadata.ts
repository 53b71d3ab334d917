import type { MetadataRecord } from '../../audio/state';

/** A metadata field. */
export interface MetadataField {
  readonly id: string;
  readonly label: string;
  /** The maximum length in bytes. */
  readonly max?: number;
  /** Whether it may have several lines. Line breaks are LF here, and converted for each format. */
  readonly multiline?: boolean;
  /** The required format. `date`: YYYY-MM-DD. `time`: HH:MM:SS. */
  readonly kind?: 'int' | 'date' | 'time';
}

/** All fields, in the order of records and panels. */
export const metadataFields: readonly MetadataField[] = [
  { id: 'title', label: 'Title' },
  { id: 'artist', label: 'Artist' },
  { id: 'album', label: 'Album' },
  { id: 'year', label: 'Year' },
  { id: 'genre', label: 'Genre' },
  { id: 'comment', label: 'Comment', multiline: true },
  { id: 'track', label: 'Track Number' },
  { id: 'albumArtist', label: 'Album Artist' },
  { id: 'composer', label: 'Composer' },
  { id: 'copyright', label: 'Copyright' },
  { id: 'bpm', label: 'Tempo (BPM)', kind: 'int' },
  { id: 'key', label: 'Key' },
  { id: 'engineer', label: 'Engineer' },
  { id: 'technician', label: 'Technician' },
  { id: 'software', label: 'Software' },
  { id: 'subject', label: 'Subject' },
  { id: 'keywords', label: 'Keywords' },
  { id: 'source', label: 'Source' },
  { id: 'bextDescription', label: 'Description', max: 256, multiline: true },
  { id: 'bextOriginator', label: 'Originator', max: 32 },
  { id: 'bextOriginatorRef', label: 'Originator Reference', max: 32 },
  { id: 'bextDate', label: 'Origination Date', max: 10, kind: 'date' },
  { id: 'bextTime', label: 'Origination Time', max: 8, kind: 'time' },
  { id: 'bextTimeRef', label: 'Time Reference (samples)', kind: 'int' },
  { id: 'bextCodingHistory', label: 'Coding History', multiline: true },
  { id: 'cartCutId', label: 'Cut ID', max: 64 },
  { id: 'cartClientId', label: 'Client ID', max: 64 },
  { id: 'cartCategory', label: 'Category', max: 64 },
  { id: 'cartClassification', label: 'Classification', max: 64 },
  { id: 'cartOutCue', label: 'Out Cue', max: 64 },
  { id: 'cartStartDate', label: 'Start Date', max: 10, kind: 'date' },
  { id: 'cartStartTime', label: 'Start Time', max: 8, kind: 'time' },
  { id: 'cartEndDate', label: 'End Date', max: 10, kind: 'date' },
  { id: 'cartEndTime', label: 'End Time', max: 8, kind: 'time' },
  { id: 'cartUserDef', label: 'User Defined', max: 64 },
  { id: 'cartUrl', label: 'URL', max: 1024 },
  { id: 'cartTagText', label: 'Tag Text', multiline: true },
  { id: 'description', label: 'Description', multiline: true },
  { id: 'publisher', label: 'Publisher' },
  { id: 'contributor', label: 'Contributors' },
  { id: 'language', label: 'Language' },
  { id: 'xmpDate', label: 'Date', kind: 'date' },
  { id: 'identifier', label: 'Identifier' },
  { id: 'relation', label: 'Relation' },
];

/**
 * Returns a record of known, non-empty fields with trimmed text, in the order of `metadataFields`. Called at the end of
 * reading and at the start of writing.
 */
export function cleanMetadata(record: Readonly<Record<string, unknown>> | null | undefined): MetadataRecord {
  const clean: Record<string, string> = {};
  for (const { id } of metadataFields) {
    const text = String(record?.[id] ?? '')
      .replaceAll('\r\n', '\n')
      .trim();
    if (text) clean[id] = text;
  }
  return clean;
}

/** Removes zeros from a tag's text. */
export function cleanTagText(text: string): string {
  return text.replaceAll('\0', ' ').trim();
}

/** Fields and their names in a container format, in the order in which they are written. */
export type TagNames = readonly (readonly [field: string, name: string])[];

/** The name of a field in containers with free names, if there is no customary one: "CART_CUT_ID". */
export function customTagName(field: string): string {
  return field.replace(/[A-Z]/g, (letter) => `_${letter}`).toUpperCase();
}

/** Builds a map from the container's names to fields. */
export function fieldsByName(names: TagNames): Map<string, string> {
  return new Map(names.map(([field, name]) => [name, field]));
}
