import type { MetadataRecord } from '../../audio/state';
import { readBext, readCart, readCartTimers, readUmid } from './broadcast-chunks';
import { joinBytes, viewOf } from './bytes';
import { type Chunk, isComplete, isTruncated, readChunks, riffSignatures } from './chunks';
import { readCueMarkers } from './cue-chunks';
import type { DecodedAudio } from './decoded-audio';
import type { ForeignMetadata } from './foreign-metadata';
import { cleanMetadata } from './metadata';
import { decodePcm, frameCount, maxChannels, type PcmFile, type SampleEncoding } from './pcm-reader';
import { readForeignInfo, readInfo } from './riff-info';
import { fourCc, utf8Text } from './text';
import { readXmp } from './xmp';

/** The format tag WAVE_FORMAT_EXTENSIBLE. The sub-format at the end of the header contains the real tag. */
const extensible = 0xfffe;

export function isWavFile(bytes: Uint8Array): boolean {
  return bytes.length >= 12 && riffSignatures.includes(fourCc(bytes, 0)) && fourCc(bytes, 8) === 'WAVE';
}

/** Decodes a WAV, Broadcast Wave or RF64 file at once. `decodeAudioFile` does it without blocking the page. */
export function readWav(bytes: Uint8Array): DecodedAudio {
  const { pcm, ...file } = readWavHeader(bytes);
  return { ...file, channels: decodePcm(bytes, pcm) };
}

export function readWavHeader(bytes: Uint8Array): PcmFile {
  if (!isWavFile(bytes)) throw new Error('Not a WAV file');
  return parseWavChunks(readChunks(bytes, true));
}

/** Parses the chunks of a WAV file. */
export function parseWavChunks(chunks: Iterable<Chunk>): PcmFile {
  const { format, data, ...metadata } = collectChunks(chunks);
  const { channels, encoding, ...properties } = readFormat(format);
  return {
    ...properties,
    ...metadata,
    flaw: isTruncated(data) ? 'incomplete' : undefined,
    pcm: {
      encoding,
      littleEndian: true,
      channels,
      offset: data.start,
      frames: frameCount(data.size, encoding, channels),
    },
  };
}

/** The format tags of MPEG Layer II, which radio archives use, and MP3. */
export const mpegTags = [0x50, 0x55];

/** Returns the location of the stream in a WAV file that contains MPEG audio, with its metadata. Null: other audio. */
export function findMpegInWav(
  chunks: Iterable<Chunk>,
): (Pick<DecodedAudio, 'markers' | 'meta'> & Pick<Chunk, 'start' | 'size'>) | null {
  const { format, data, markers, meta } = collectChunks(chunks);
  const isMpeg = format.length >= 2 && mpegTags.includes(viewOf(format).getUint16(0, true));
  return isMpeg ? { markers, meta, start: data.start, size: data.size } : null;
}

function collectChunks(chunks: Iterable<Chunk>) {
  let format: Uint8Array | undefined;
  let data: Chunk | undefined;
  let cue: Uint8Array = new Uint8Array();
  const labelLists: Uint8Array[] = [];
  let info: MetadataRecord = {};
  let tags: MetadataRecord = {};
  for (const chunk of chunks) {
    const { id, body } = chunk;
    if (id === 'fmt ') format = body;
    else if (id === 'data') data = chunk;
    else if (id === 'cue ') cue = body;
    else if (id === 'LIST' && fourCc(body, 0) === 'INFO') info = { ...info, ...readInfo(body) };
    else if (id === 'LIST' && fourCc(body, 0) === 'adtl') labelLists.push(body);
    else if (id === 'bext') tags = { ...readBext(body), ...tags };
    else if (id === 'cart') tags = { ...readCart(body), ...tags };
    else if (id === '_PMX') tags = { ...readXmp(utf8Text(body)), ...tags };
  }
  if (!format || !data) throw new Error('The WAV file has no audio data.');
  return {
    format,
    data,
    markers: readCueMarkers(cue, labelLists),
    meta: cleanMetadata({ ...tags, ...info }),
  };
}

const knownChunks = ['fmt ', 'data', 'cue ', 'bext', 'cart', '_PMX', 'ds64'];

/** Chunks that are not kept: padding, and properties of the old samples. */
const droppedChunks = [
  'fact',
  'PEAK',
  'levl',
  'MD5 ',
  'JUNK',
  'junk',
  'PAD ',
  'FLLR',
  'filr',
  'slnt',
  'wavl',
];

/** Chunks with loops or beats. */
const timedChunks = ['smpl', 'acid', 'strc', 'plst'];

/** Returns the metadata that `parseWavChunks` ignores. */
export function readForeignWav(chunks: readonly Chunk[]): ForeignMetadata[] {
  const parts: ForeignMetadata[] = [];
  for (const chunk of chunks) {
    const { id, body } = chunk;
    const list = id === 'LIST' ? fourCc(body, 0) : '';
    if (list === 'INFO') {
      parts.push(...readForeignInfo(body));
    } else if (id === 'bext') {
      parts.push(...readUmid(body));
    } else if (id === 'cart') {
      parts.push(...readCartTimers(body));
    } else if (id === 'fmt ') {
      parts.push(...readChannelMask(body));
    } else if (id === '_PMX') {
      parts.push({ kind: 'xmp', id: '', body: body.slice() });
    } else if (list !== 'adtl' && ![...knownChunks, ...droppedChunks].includes(id) && isComplete(chunk)) {
      const validFor = timedChunks.includes(id) ? 'same length' : undefined;
      const otherTags = id.toLowerCase() === 'id3 ' ? collectChunks(chunks).meta : undefined;
      parts.push({ kind: 'wav-chunk', id, body: body.slice(), validFor, otherTags });
    }
  }
  return parts;
}

/** Returns the number of channels and the channel mask of an extensible header. */
function readChannelMask(format: Uint8Array): ForeignMetadata[] {
  if (format.length < 40 || viewOf(format).getUint16(0, true) !== extensible) return [];
  return [
    { kind: 'channel-mask', id: '', body: joinBytes([format.subarray(2, 4), format.subarray(20, 24)]) },
  ];
}

function readFormat(body: Uint8Array) {
  const damaged = 'The WAV file header is damaged.';
  if (body.length < 16) throw new Error(damaged);
  const view = viewOf(body);
  const headerTag = view.getUint16(0, true);
  const tag = headerTag === extensible && body.length >= 40 ? view.getUint16(24, true) : headerTag;
  const channels = view.getUint16(2, true);
  const sampleRate = view.getUint32(4, true);
  const bits = view.getUint16(14, true);
  if (channels === 0 || channels > maxChannels || sampleRate === 0) throw new Error(damaged);
  const encoding = encodingOf(tag, bits);
  const bitDepth = encoding.endsWith('law') ? 16 : bits;
  return { channels, encoding, sampleRate, bitDepth, float: tag === 3 };
}

function encodingOf(tag: number, bits: number): SampleEncoding {
  if (tag === 6) return 'alaw';
  if (tag === 7) return 'ulaw';
  if (tag === 3 && bits === 32) return 'f32';
  if (tag === 3 && bits === 64) return 'f64';
  if (tag !== 1 && tag !== 3) throw new Error('This WAV encoding is not supported.');
  if (bits === 8) return 'u8';
  if (bits === 16 || bits === 24 || bits === 32) return `s${bits}`;
  throw new Error(`${bits}-bit WAV files are not supported.`);
}
