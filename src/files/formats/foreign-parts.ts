/** Where a foreign part stands. Writers take over those of the places that their files have. */
export type ForeignPlace =
  | 'wav-chunk'
  /** A text in the INFO list of a WAV file. */
  | 'info'
  | 'aiff-chunk'
  /** A frame of an ID3 tag, in MP3 and AIFF files. Version 2.4 knows texts that 2.3 does not. */
  | 'id3v2.3'
  | 'id3v2.4'
  | 'xmp'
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
  /** Speaks of places in the sound, or of markers by their number: of no use once those are others. */
  readonly holdsFor?: 'same length' | 'same markers';
}

/** The parts of one place, in file order. */
export function partsAt(parts: readonly ForeignPart[] | undefined, ...places: ForeignPlace[]): ForeignPart[] {
  return parts?.filter(({ place }) => places.includes(place)) ?? [];
}
