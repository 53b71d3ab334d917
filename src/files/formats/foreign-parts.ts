import type { MetadataRecord } from '../../audio/state';
import { utf8Bytes, utf8Text } from './text';

/** Where a foreign part stands. Writers take over those of the places that their files have. */
export type ForeignPlace =
  | 'wav-chunk'
  /** The identifier of the material, in the Broadcast Wave extension. */
  | 'umid'
  /** What playout programs do at which time, in the cart chunk of a WAV file. */
  | 'cart-timers'
  /** Which speakers the channels of a WAV file are for. */
  | 'speakers'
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
export interface ForeignPart {
  readonly place: ForeignPlace;
  /** The name of its chunk, frame or atom, or the type of its block. */
  readonly id: string;
  readonly body: Uint8Array<ArrayBuffer>;
  /**
   * What must not have changed for it to remain valid: the duration, if it contains times; also the sample rate, if it
   * contains positions in frames; and all markers, if it refers to them by number.
   */
  readonly holdsFor?: 'same duration' | 'same length' | 'same markers';
  /** A further value of a field, which goes with the first one. */
  readonly besides?: { readonly field: string; readonly text: string };
  /** All the values of a field that has several. They stand for the text that the record has of them. */
  readonly insteadOf?: { readonly field: string; readonly text: string };
  /** For a chunk with tags of its own: what the chunks beside it said. What is changed there changes here, too. */
  readonly beside?: MetadataRecord;
}

/** Several values as a record shows them, in one text. */
export function joinValues(values: readonly string[]): string {
  return values
    .map((value) => value.trim())
    .filter(Boolean)
    .join('; ');
}

/** The date that a file had, unless it is of another year than the record now says. */
export function dateOf({ year = '' }: MetadataRecord, parts: readonly ForeignPart[] | undefined): string {
  const [date] = partsAt(parts, 'date').map(({ body }) => utf8Text(body));
  return year && date?.startsWith(year) ? date : year;
}

/** What readers of tags leave of a date, for `dateOf`. */
export function keepDate(date: string): ForeignPart[] {
  const text = date.trim();
  return text.length > 4 ? [{ place: 'date', id: '', body: utf8Bytes(text) }] : [];
}

/** The parts of one place, in file order. */
export function partsAt(parts: readonly ForeignPart[] | undefined, ...places: ForeignPlace[]): ForeignPart[] {
  return parts?.filter(({ place }) => places.includes(place)) ?? [];
}

/**
 * The parts that still hold beside a record, and what of the record is left to write: fields whose several values are
 * among the parts are not.
 */
export function keepValues(
  record: MetadataRecord,
  parts: readonly ForeignPart[],
): { parts: ForeignPart[]; rest: MetadataRecord } {
  const kept = parts.filter(({ insteadOf }) => !insteadOf || record[insteadOf.field] === insteadOf.text);
  const written = kept.map(({ insteadOf }) => insteadOf?.field);
  const rest = Object.entries(record).filter(([field]) => !written.includes(field));
  return { parts: kept, rest: Object.fromEntries(rest) };
}
