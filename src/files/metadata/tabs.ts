export interface MetadataTab {
  readonly id: string;
  readonly label: string;
  /** Field ids, some with a label that differs from the usual one. */
  readonly fields: readonly (string | readonly [id: string, label: string])[];
  readonly note: string;
}

/** The fields by the metadata format that they are mainly stored in. Some are on several tabs. */
export const metadataTabs: readonly MetadataTab[] = [
  {
    id: 'bwf',
    label: 'BWF',
    fields: [
      'bextDescription',
      'bextOriginator',
      'bextOriginatorRef',
      'bextDate',
      'bextTime',
      'bextTimeRef',
      'bextCodingHistory',
    ],
    note: 'Saved in WAV exports as a broadcast extension (bext) chunk.',
  },
  {
    id: 'id3',
    label: 'ID3',
    fields: [
      'title',
      'artist',
      'album',
      'albumArtist',
      'year',
      'track',
      'genre',
      'composer',
      'copyright',
      'bpm',
      'key',
      'comment',
    ],
    note: 'Saved in MP3, AIFF, FLAC, Ogg and M4A exports.',
  },
  {
    id: 'riff',
    label: 'RIFF',
    fields: [
      ['title', 'Name'],
      'artist',
      ['album', 'Product'],
      ['year', 'Creation Date'],
      'genre',
      ['comment', 'Comments'],
      'copyright',
      'engineer',
      'technician',
      'software',
      'subject',
      'keywords',
      'source',
      'track',
    ],
    note: 'Saved in WAV exports as an INFO list.',
  },
  {
    id: 'cart',
    label: 'Cart',
    fields: [
      'title',
      'artist',
      'cartCutId',
      'cartClientId',
      'cartCategory',
      'cartClassification',
      'cartOutCue',
      'cartStartDate',
      'cartStartTime',
      'cartEndDate',
      'cartEndTime',
      'cartUserDef',
      'cartUrl',
      'cartTagText',
    ],
    note: 'Saved in WAV exports as a cart chunk for broadcast traffic systems.',
  },
  {
    id: 'xmp',
    label: 'XMP',
    fields: [
      'title',
      ['artist', 'Creator'],
      'description',
      ['copyright', 'Rights'],
      'keywords',
      'publisher',
      'contributor',
      'language',
      'xmpDate',
      'identifier',
      'source',
      'relation',
    ],
    note: 'Saved as an XMP packet in WAV (_PMX chunk), MP3 and AIFF (ID3 PRIV frame) exports when a field only XMP holds (Description, Publisher, Contributors, Language, Date, Identifier or Relation) is filled in. Separate keywords and other lists with commas, creators with semicolons.',
  },
];
