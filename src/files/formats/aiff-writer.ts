import { markerLabelsSignature } from './aiff-reader';
import type { WriterOptions } from './audio-writer';
import { ByteWriter, joinBytes } from './bytes';
import { buildChunk } from './chunks';
import { buildLabelList } from './cue-chunks';
import type { MarkerData } from './decoded-audio';
import type { PieceEncoder } from './encoding-queue';
import { buildExtended80 } from './extended80';
import { type ForeignMetadata, foreignOfKind } from './foreign-metadata';
import { buildId3Tag } from './id3';
import { cleanMetadata } from './metadata';
import { PcmWriter, pcmBytes } from './pcm-writer';
import { fitText, utf8Bytes } from './text';

/** Bytes reserved for everything but the samples in a file with 32-bit sizes. */
const reservedHeaderBytes = 1024;

const maxMarkers = 65535;

/** Writes AIFF files, or AIFC for floats, with metadata and markers. */
export class AiffWriter extends PcmWriter {
  constructor(options: WriterOptions, encoder?: PieceEncoder) {
    const header = buildHeader(options);
    if (pcmBytes(options) + Math.max(reservedHeaderBytes, header.length) > 0xfffffff0) {
      throw new Error('AIFF files are limited to 4 GB. Choose WAV or FLAC for audio this long.');
    }
    const trailer = new Uint8Array();
    super(options, { name: 'AIFF', type: 'audio/aiff', littleEndian: false, header, trailer }, encoder);
  }
}

function buildHeader(options: WriterOptions): Uint8Array<ArrayBuffer> {
  const { sampleRate, channels, frames, bitDepth = 16, markers = [], meta = {}, foreign } = options;
  const float = bitDepth === 32;
  const dataBytes = pcmBytes(options);
  const common = new ByteWriter('big-endian')
    .u16(channels)
    .u32(frames)
    .u16(bitDepth)
    .bytes(buildExtended80(sampleRate));
  if (float) common.name('fl32').bytes(pascalString('32-bit floating point'));
  const chunks = joinBytes([
    ...(float ? [buildAiffChunk('FVER', new ByteWriter('big-endian').u32(0xa2805140).finish())] : []),
    buildAiffChunk('COMM', common.finish()),
    ...buildMarkers(markers, frames),
    ...buildTexts(cleanMetadata(meta), foreign),
    ...foreignOfKind(foreign, 'aiff-chunk').map(({ id, body }) => buildAiffChunk(id, body)),
  ]);
  return new ByteWriter('big-endian')
    .name('FORM')
    .u32(4 + chunks.length + 16 + dataBytes + (dataBytes % 2))
    .name(float ? 'AIFC' : 'AIFF')
    .bytes(chunks)
    .name('SSND')
    .u32(dataBytes + 8)
    .zeros(8)
    .finish();
}

function buildAiffChunk(id: string, body: Uint8Array): Uint8Array<ArrayBuffer> {
  return buildChunk(id, body, 'big-endian');
}

function buildTexts(
  record: Readonly<Record<string, string>>,
  foreign: readonly ForeignMetadata[] | undefined,
): Uint8Array[] {
  const tag = buildId3Tag(record, 0, foreign);
  // Some programs ignore the padding after a chunk of odd length, and then find no audio.
  const evenTag = tag && buildId3Tag(record, tag.length % 2, foreign);
  const chunks = [
    ['NAME', record.title && utf8Bytes(record.title)],
    ['AUTH', record.artist && utf8Bytes(record.artist)],
    ['ANNO', record.comment && utf8Bytes(record.comment)],
    ['ID3 ', evenTag],
  ] as const;
  return chunks.flatMap(([id, body]) => (body ? [buildAiffChunk(id, body)] : []));
}

/** Markers of the format only have positions and names. The rest goes to an APPL chunk, which other programs skip. */
function buildMarkers(markers: readonly MarkerData[], frames: number): Uint8Array[] {
  if (markers.length === 0) return [];
  const stored = markers
    .slice(0, maxMarkers)
    .map((marker, index) => ({ ...marker, name: marker.name || `Marker ${index + 1}` }));
  const marks = new ByteWriter('big-endian').u16(stored.length);
  stored.forEach(({ start, name }, index) => {
    marks
      .u16(index + 1)
      .u32(Math.min(frames, Math.max(0, Math.round(start))))
      .bytes(pascalString(name));
  });
  const chunks = [buildAiffChunk('MARK', marks.finish())];
  if (stored.some(needsLabel)) {
    const labels = joinBytes([utf8Bytes(markerLabelsSignature), buildLabelList(stored)]);
    chunks.push(buildAiffChunk('APPL', labels));
  }
  return chunks;
}

function needsLabel({ duration, description, type, name }: MarkerData): boolean {
  return duration > 0 || description !== '' || type !== 'cue' || utf8Bytes(name).length > maxNameBytes;
}

const maxNameBytes = 255;

/** Builds a Pascal string: a length byte, UTF-8 text truncated to 255 bytes, and padding to an even length. */
function pascalString(text: string): Uint8Array<ArrayBuffer> {
  const bytes = fitText(text, Math.min(maxNameBytes, utf8Bytes(text).length));
  const length = bytes.findLastIndex((byte) => byte !== 0) + 1;
  return new ByteWriter('big-endian')
    .u8(length)
    .bytes(bytes.subarray(0, length))
    .zeros((length + 1) % 2)
    .finish();
}
