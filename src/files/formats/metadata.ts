import type { MetadataRecord } from '../../audio/state';

/** One text that a file can carry about its audio. */
export interface MetadataField {
  readonly id: string;
  readonly label: string;
  /** Bytes that the field's chunk has room for. */
  readonly max?: number;
  /** Lines end in LF here, whatever the file uses. */
  readonly multiline?: boolean;
  /** What the text should read like. `date` is YYYY-MM-DD, `time` HH:MM:SS. */
  readonly kind?: 'int' | 'date' | 'time';
}

/** Every field there is, in the order in which records and panels list them. */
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
 * A record of known fields with trimmed texts, in table order. What is blank or foreign is dropped. Readers
 * end with it and writers begin with it.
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

/** A text from a file's field, without the zeros that pad it or stray into it. */
export function cleanTagText(text: string): string {
  return text.replaceAll('\0', ' ').trim();
}

/** Fields and the names that a container has for them, in the order in which they are written. */
export type TagNames = readonly (readonly [field: string, name: string])[];

/** What a field is called where any name will do and none is customary: "CART_CUT_ID". */
export function customTagName(field: string): string {
  return field.replace(/[A-Z]/g, (letter) => `_${letter}`).toUpperCase();
}

/** Looks up the field by the container's name for it. */
export function fieldsByName(names: TagNames): Map<string, string> {
  return new Map(names.map(([field, name]) => [name, field]));
}
