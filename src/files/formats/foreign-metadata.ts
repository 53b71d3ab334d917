import type { MetadataRecord } from '../../audio/state';
import { utf8Bytes, utf8Text } from './text';

/** The location and format of foreign metadata. Writers copy the kinds that their format supports. */
export type ForeignMetadataKind =
  | 'wav-chunk'
  /** The unique material identifier in the Broadcast Wave extension. */
  | 'umid'
  /** The timers for playout systems in the cart chunk of a WAV file. */
  | 'cart-timers'
  /** The channel mask of a WAV file, which assigns channels to speakers. */
  | 'channel-mask'
  /** An entry in the INFO list of a WAV file. */
  | 'info'
  | 'aiff-chunk'
  /** A frame of an ID3 tag in MP3 and AIFF files. Version 2.4 has text encodings that 2.3 lacks. */
  | 'id3v2.3'
  | 'id3v2.4'
  | 'xmp'
  /** The full date, of which the document only contains the year. */
  | 'date'
  | 'flac-block'
  /** "NAME=text" in FLAC and Ogg files. */
  | 'vorbis-comment'
  | 'mp4-atom';

/**
 * Metadata that this program doesn't use, such as cover art, lyrics or data of another program. It is kept unchanged
 * and written again when the file is saved.
 */
export interface ForeignMetadata {
  readonly kind: ForeignMetadataKind;
  /** The id of its chunk, frame or atom, or the type of its block. */
  readonly id: string;
  readonly body: Uint8Array<ArrayBuffer>;
  /**
   * The condition under which the metadata stays valid. "same duration": it contains times. "same length": it contains
   * positions in frames, so the sample rate has to stay, too. "same markers": it refers to markers by number.
   */
  readonly validFor?: 'same duration' | 'same length' | 'same markers';
  /** For an additional value of a field: the first value. Only kept while that is unchanged. */
  readonly additionalTo?: { readonly field: string; readonly text: string };
  /**
   * For a field with several values: their joined text in the document. While that is unchanged, the separate values
   * are written instead.
   */
  readonly replaces?: { readonly field: string; readonly text: string };
  /**
   * For an ID3 chunk: the tags of the other chunks when it was read. Later changes of them are applied to this chunk,
   * too.
   */
  readonly otherTags?: MetadataRecord;
}

/** Joins several values of a field to one text. */
export function joinValues(values: readonly string[]): string {
  return values
    .map((value) => value.trim())
    .filter(Boolean)
    .join('; ');
}

/** Returns the full date of the original file, or only the year if that has changed. */
export function fullDate(
  { year = '' }: MetadataRecord,
  parts: readonly ForeignMetadata[] | undefined,
): string {
  const [date] = foreignOfKind(parts, 'date').map(({ body }) => utf8Text(body));
  return year && date?.startsWith(year) ? date : year;
}

/** Keeps a full date for `fullDate`. */
export function foreignDate(date: string): ForeignMetadata[] {
  const text = date.trim();
  return text.length > 4 ? [{ kind: 'date', id: '', body: utf8Bytes(text) }] : [];
}

/** Filters foreign metadata by kind. */
export function foreignOfKind(
  parts: readonly ForeignMetadata[] | undefined,
  ...kinds: ForeignMetadataKind[]
): ForeignMetadata[] {
  return parts?.filter(({ kind }) => kinds.includes(kind)) ?? [];
}

/**
 * Selects the foreign metadata that is still valid for the record. `rest` contains the fields that are left to write,
 * without those whose separate values are kept.
 */
export function keepMultiValues(
  record: MetadataRecord,
  parts: readonly ForeignMetadata[],
): { parts: ForeignMetadata[]; rest: MetadataRecord } {
  const kept = parts.filter(({ replaces }) => !replaces || record[replaces.field] === replaces.text);
  const written = kept.map(({ replaces }) => replaces?.field);
  const rest = Object.entries(record).filter(([field]) => !written.includes(field));
  return { parts: kept, rest: Object.fromEntries(rest) };
}
