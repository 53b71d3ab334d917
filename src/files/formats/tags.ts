import type { MetadataRecord } from '../../audio/state';
import { joinBytes } from './bytes';
import { readId3 } from './id3';
import { readMp4Tags } from './mp4-tags';
import { fourCc, latin1Text } from './text';
import { readVorbisComment } from './vorbis-comment';

/** The tags of an MP3, FLAC, Ogg or MP4 file. A damaged tag never keeps a file from opening. */
export function readTags(bytes: Uint8Array): MetadataRecord {
  try {
    const start = fourCc(bytes, 0);
    if (start.startsWith('ID3')) return readId3(bytes);
    if (start === 'fLaC') return readFlacTags(bytes);
    if (start === 'OggS') return readOggTags(bytes);
    if (fourCc(bytes, 4) === 'ftyp') return readMp4Tags(bytes);
  } catch {
    // Read past its end: the audio may be sound all the same.
  }
  return {};
}

const vorbisCommentBlock = 4;

function readFlacTags(bytes: Uint8Array): MetadataRecord {
  for (let at = 4, last = false; !last && at + 4 <= bytes.length; ) {
    const [header, high, middle, low] = bytes.subarray(at, at + 4);
    const start = at + 4;
    at = start + ((high << 16) | (middle << 8) | low);
    if ((header & 0x7f) === vorbisCommentBlock) return readVorbisComment(bytes.subarray(start, at));
    last = (header & 0x80) !== 0;
  }
  return {};
}

/** Comments lie near the start, and no cover art within them is larger than this. */
const oggTagBytes = 2 ** 24;

/** The second packet of an Ogg stream holds its comments. */
function readOggTags(bytes: Uint8Array): MetadataRecord {
  const packet = secondOggPacket(bytes.subarray(0, oggTagBytes));
  const start = latin1Text(packet.subarray(0, 8));
  if (start === 'OpusTags') return readVorbisComment(packet.subarray(8));
  return start.startsWith('\x03vorbis') ? readVorbisComment(packet.subarray(7)) : {};
}

const pageHeaderBytes = 27;

function secondOggPacket(bytes: Uint8Array): Uint8Array {
  const pieces: Uint8Array[] = [];
  let packet = 0;
  for (let at = 0; at + pageHeaderBytes <= bytes.length && fourCc(bytes, at) === 'OggS'; ) {
    const lacingEnd = at + pageHeaderBytes + bytes[at + 26];
    const lacing = bytes.subarray(at + pageHeaderBytes, lacingEnd);
    at = lacingEnd;
    for (const length of lacing) {
      if (packet === 1) pieces.push(bytes.subarray(at, at + length));
      at += length;
      if (length < 255 && ++packet === 2) return joinBytes(pieces);
    }
  }
  return new Uint8Array();
}
