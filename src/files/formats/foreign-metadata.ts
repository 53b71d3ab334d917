import type { MetadataRecord } from '../../audio/state';
import { utf8Bytes, utf8Text } from './text';

/** Where a foreign part stands. Writers take over those of the kinds that their files have. */
export type ForeignMetadataKind =
  | 'wav-chunk'
  /** The identifier of the material, in the Broadcast Wave extension. */
  | 'umid'
  /** What playout programs do at which time, in the cart chunk of a WAV file. */
  | 'cart-timers'
  /** Which speakers the channels of a WAV file are for. */
  | 'channel-mask'
  /** A text in the INFO list of a WAV file. */
  | 'info'
  | 'aiff-chunk'
  /** A frame of an ID3 tag, in MP3 and AIFF files. Version 2.4 knows texts that 2.3 does not. */
  | 'id3v2.3'
  | 'id3v2.4'
  | 'xmp'
  /** The whole date of which the document has the year. */
  | 'date'
  | 'flac-block'
  /** "NAME=text" in FLAC and Ogg files. */
  | 'vorbis-comment'
  | 'mp4-atom';

/**
 * Something in a file that this program has no use for, such as a cover picture, lyrics or the notes of another program.
 * It is kept as it stands, and goes into the file when that is written anew.
 */
export interface ForeignMetadata {
  readonly kind: ForeignMetadataKind;
  /** The name of its chunk, frame or atom, or the type of its block. */
  readonly id: string;
  readonly body: Uint8Array<ArrayBuffer>;
  /**
   * What must not have changed for it to remain valid: the duration, if it contains times; also the sample rate, if it
   * contains positions in frames; and all markers, if it refers to them by number.
   */
  readonly validFor?: 'same duration' | 'same length' | 'same markers';
  /** A further value of a field, which goes with the first one. */
  readonly additionalTo?: { readonly field: string; readonly text: string };
  /** All the values of a field that has several. They stand for the text that the record has of them. */
  readonly replaces?: { readonly field: string; readonly text: string };
  /** For a chunk with tags of its own: what the chunks beside it said. What is changed there changes here, too. */
  readonly otherTags?: MetadataRecord;
}

/** Several values as a record shows them, in one text. */
export function joinValues(values: readonly string[]): string {
  return values
    .map((value) => value.trim())
    .filter(Boolean)
    .join('; ');
}

/** The date that a file had, unless it is of another year than the record now says. */
export function fullDate(
  { year = '' }: MetadataRecord,
  parts: readonly ForeignMetadata[] | undefined,
): string {
  const [date] = foreignOfKind(parts, 'date').map(({ body }) => utf8Text(body));
  return year && date?.startsWith(year) ? date : year;
}

/** What readers of tags leave of a date, for `dateOf`. */
export function foreignDate(date: string): ForeignMetadata[] {
  const text = date.trim();
  return text.length > 4 ? [{ kind: 'date', id: '', body: utf8Bytes(text) }] : [];
}

/** The parts of one kind, in file order. */
export function foreignOfKind(
  parts: readonly ForeignMetadata[] | undefined,
  ...kinds: ForeignMetadataKind[]
): ForeignMetadata[] {
  return parts?.filter(({ kind }) => kinds.includes(kind)) ?? [];
}

/**
 * The parts that still hold beside a record, and what of the record is left to write: fields whose several values are
 * among the parts are not.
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
