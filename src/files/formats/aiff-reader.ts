import type { MetadataRecord } from '../../audio/state';
import { viewOf } from './bytes';
import { type Chunk, isComplete, readChunks } from './chunks';
import { readLabels } from './cue-chunks';
import type { DecodedAudio, MarkerData } from './decoded-audio';
import { readExtended80 } from './extended80';
import type { ForeignMetadata } from './foreign-metadata';
import { cleanMetadata } from './metadata';
import { decodePcm, frameCount, maxChannels, type PcmFile, type SampleEncoding } from './pcm-reader';
import { readForeignTags, readTags } from './tags';
import { chunkText, fourCc } from './text';

const textChunks = new Map([
  ['NAME', 'title'],
  ['AUTH', 'artist'],
  ['ANNO', 'comment'],
]);

/** The signature of this program's chunk with additional marker data. */
export const markerLabelsSignature = 'QVLL';

export function isAiffFile(bytes: Uint8Array): boolean {
  const type = fourCc(bytes, 8);
  return bytes.length >= 12 && fourCc(bytes, 0) === 'FORM' && (type === 'AIFF' || type === 'AIFC');
}

/** Decodes an AIFF or AIFC file at once. `decodeAudioFile` does it without blocking the page. */
export function readAiff(bytes: Uint8Array): DecodedAudio {
  const { pcm, ...file } = readAiffHeader(bytes);
  return { ...file, channels: decodePcm(bytes, pcm) };
}

function readAiffHeader(bytes: Uint8Array): PcmFile {
  if (!isAiffFile(bytes)) throw new Error('Not an AIFF file');
  return parseAiffChunks(readChunks(bytes, false), fourCc(bytes, 8));
}

/** Parses the chunks of an AIFF file. Only files of the form "AIFC" declare a compression. */
export function parseAiffChunks(chunks: Iterable<Chunk>, form: string): PcmFile {
  let common: Uint8Array | undefined;
  let soundData: Chunk | undefined;
  let marks: Uint8Array = new Uint8Array();
  const labelLists: Uint8Array[] = [];
  const texts: Record<string, string> = {};
  let tags: MetadataRecord = {};
  for (const chunk of chunks) {
    const { id, body } = chunk;
    const text = textChunks.get(id);
    if (text) texts[text] ||= chunkText(body);
    else if (id === 'COMM' && body.length >= 18) common = body;
    else if (id === 'SSND' && body.length >= 8) soundData = chunk;
    else if (id === 'MARK') marks = body;
    else if (id === 'APPL' && fourCc(body, 0) === markerLabelsSignature) labelLists.push(body.subarray(4));
    else if (id.toUpperCase() === 'ID3 ') tags = { ...readTags(body), ...tags };
  }
  if (!common || !soundData) throw new Error('The AIFF file has no audio data.');
  const view = viewOf(common);
  const channels = view.getInt16(0);
  const sampleRate = Math.round(readExtended80(common, 8));
  const compression = form === 'AIFC' && common.length >= 22 ? fourCc(common, 18) : 'NONE';
  const isValidRate = sampleRate > 0 && sampleRate < 2 ** 32;
  if (channels < 1 || channels > maxChannels || !isValidRate) throw damagedHeader();
  const { encoding, bitDepth, littleEndian = false } = readEncoding(compression, view.getInt16(6));
  const skipped = 8 + viewOf(soundData.body).getUint32(0);
  const available = frameCount(soundData.size - skipped, encoding, channels);
  // Recorders that lose power leave 0 as the number of frames.
  const declared = view.getUint32(2) || available;
  const frames = Math.min(declared, available);
  return {
    sampleRate,
    bitDepth,
    float: encoding.startsWith('f'),
    flaw: frames < declared ? 'incomplete' : undefined,
    markers: readMarkers(marks, labelLists)
      .filter(({ start }) => start <= frames)
      .sort((a, b) => a.start - b.start),
    meta: cleanMetadata({ ...tags, ...cleanMetadata(texts) }),
    pcm: { encoding, littleEndian, channels, frames, offset: soundData.start + skipped },
  };
}

const knownChunks = ['COMM', 'SSND', 'MARK', 'NAME', 'AUTH', 'ANNO', 'FVER'];

/** Returns the metadata that `parseAiffChunks` ignores. */
export function readForeignAiff(chunks: Iterable<Chunk>): ForeignMetadata[] {
  const parts: ForeignMetadata[] = [];
  let hasSequentialIds = false;
  for (const chunk of chunks) {
    const { id, body } = chunk;
    if (id === 'MARK') {
      const marks = readMarks(body);
      hasSequentialIds = marks.every(
        (mark, i) => mark.id === i + 1 && mark.start >= (marks[i - 1]?.start ?? 0),
      );
    } else if (id.toUpperCase() === 'ID3 ') {
      parts.push(...readForeignTags(body));
    } else if (!knownChunks.includes(id) && fourCc(body, 0) !== markerLabelsSignature && isComplete(chunk)) {
      const validFor = markerChunks.includes(id) ? 'same markers' : undefined;
      parts.push({ kind: 'aiff-chunk', id, body: body.slice(), validFor });
    }
  }
  // Saved markers are numbered from 1, so references to other numbers would break.
  return hasSequentialIds ? parts : parts.filter(({ validFor }) => !validFor);
}

/** Loops and comments, which refer to markers by number. */
const markerChunks = ['INST', 'COMT'];

function damagedHeader(): Error {
  return new Error('The AIFF file header is damaged.');
}

interface Encoding {
  readonly encoding: SampleEncoding;
  readonly bitDepth: number;
  readonly littleEndian?: boolean;
}

function readEncoding(compression: string, bits: number): Encoding {
  const sampleBits = Math.ceil(bits / 8) * 8;
  switch (compression.toLowerCase()) {
    case 'none':
    case 'twos':
      return integers('s', sampleBits);
    case 'sowt':
      return { ...integers('s', sampleBits), littleEndian: true };
    case 'raw ':
      return integers('u', sampleBits);
    case 'in24':
      return integers('s', 24);
    case 'in32':
      return integers('s', 32);
    case 'fl32':
      return { encoding: 'f32', bitDepth: 32 };
    case 'fl64':
      return { encoding: 'f64', bitDepth: 32 };
    case 'ulaw':
      return { encoding: 'ulaw', bitDepth: 16 };
    case 'alaw':
      return { encoding: 'alaw', bitDepth: 16 };
    default:
      throw new Error(`AIFF-C compression "${compression.trim()}" is not supported.`);
  }
}

function integers(sign: 's' | 'u', bits: number): Encoding {
  if (bits !== 8 && bits !== 16 && bits !== 24 && bits !== 32) throw damagedHeader();
  return { encoding: `${sign}${bits}`, bitDepth: bits };
}

const minMarkerBytes = 7;

function readMarkers(body: Uint8Array, labelLists: readonly Uint8Array[]): MarkerData[] {
  const marks = readMarks(body);
  const labels = readLabels(
    marks.map(({ id }) => id),
    labelLists,
  );
  return marks.map(({ id, start, name }) => {
    const label = labels.get(id)!;
    // Another program may have reused the ids for other markers. Marks contain long names truncated.
    return label.name.startsWith(name)
      ? { start, ...label }
      : { start, duration: 0, name, description: '', type: 'cue' };
  });
}

function readMarks(body: Uint8Array): { id: number; start: number; name: string }[] {
  if (body.length < 2) return [];
  const view = viewOf(body);
  const marks: { id: number; start: number; name: string }[] = [];
  let left = view.getUint16(0);
  for (let at = 2; left > 0 && at + minMarkerBytes <= body.length; left--) {
    const nameStart = at + minMarkerBytes;
    const nameLength = body[nameStart - 1];
    const name = chunkText(body.subarray(nameStart, nameStart + nameLength));
    marks.push({ id: view.getUint16(at), start: view.getUint32(at + 2), name });
    // Names are padded to an even number of bytes, including the length byte.
    at = nameStart + nameLength + (nameLength % 2 === 0 ? 1 : 0);
  }
  return marks;
}
