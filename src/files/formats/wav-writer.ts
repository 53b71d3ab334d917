import type { MetadataRecord } from '../../audio/state';
import type { WriterOptions } from './audio-writer';
import { buildBext, buildCart } from './broadcast-chunks';
import { ByteWriter, joinBytes, viewOf } from './bytes';
import { buildChunk } from './chunks';
import { buildCueChunks } from './cue-chunks';
import type { MarkerData } from './decoded-audio';
import type { PieceEncoder } from './encoding-queue';
import { type ForeignMetadata, foreignOfKind } from './foreign-metadata';
import { updateIxml } from './ixml';
import { cleanMetadata } from './metadata';
import { PcmWriter, pcmBytes } from './pcm-writer';
import { buildInfo } from './riff-info';
import { updateTagChunk } from './tags';
import { buildNeededXmp } from './xmp';

/** The maximum size of a RIFF file. Larger ones are RF64 files. */
const maxRiffBytes = 0xfffffff0;
const ds64Bytes = 36;

/** The last 14 bytes of the sample format's GUID in an extensible header. */
const formatGuidTail = [0, 0, 0, 0, 0x10, 0, 0x80, 0, 0, 0xaa, 0, 0x38, 0x9b, 0x71];

/** Writes WAV files, or RF64 above 4 GiB, with metadata and markers. */
export class WavWriter extends PcmWriter {
  constructor(options: WriterOptions, encoder?: PieceEncoder) {
    const { frames, markers = [] } = options;
    const trailer = markers.length > 0 ? buildCueChunks(fitMarkers(markers, frames)) : new Uint8Array();
    const header = buildWavHeader(options, trailer.length);
    super(
      options,
      { name: 'WAV', type: 'audio/wav', littleEndian: true, unsigned8: true, header, trailer },
      encoder,
    );
  }
}

/** Builds everything before the samples. `trailerBytes` is the size of what follows them. */
export function buildWavHeader(options: WriterOptions, trailerBytes = 0): Uint8Array<ArrayBuffer> {
  const { sampleRate, channels, frames, bitDepth = 16, meta = {}, foreign } = options;
  const dataBytes = pcmBytes(options);
  const formatBody = buildFormat(sampleRate, channels, bitDepth, foreign);
  const tags = buildTagChunks(meta, foreign, sampleRate);
  const riffBytes = 4 + 8 + formatBody.length + tags.length + 8 + dataBytes + (dataBytes % 2) + trailerBytes;
  const isRf64 = riffBytes + ds64Bytes > maxRiffBytes;
  const header = new ByteWriter('little-endian')
    .name(isRf64 ? 'RF64' : 'RIFF')
    .u32(isRf64 ? 0xffffffff : riffBytes)
    .name('WAVE');
  if (isRf64) {
    header
      .name('ds64')
      .u32(28)
      .u64(riffBytes + ds64Bytes)
      .u64(dataBytes)
      .u64(frames)
      .u32(0);
  }
  return header
    .bytes(buildChunk('fmt ', formatBody))
    .bytes(tags)
    .name('data')
    .u32(isRf64 ? 0xffffffff : dataBytes)
    .finish();
}

function buildFormat(
  sampleRate: number,
  channels: number,
  bitDepth: number,
  foreign?: readonly ForeignMetadata[],
): Uint8Array<ArrayBuffer> {
  const encoding = bitDepth === 32 ? 3 : 1;
  const extensible = channels > 2;
  const frameBytes = (channels * bitDepth) / 8;
  const body = new ByteWriter('little-endian')
    .u16(extensible ? 0xfffe : encoding)
    .u16(channels)
    .u32(sampleRate)
    .u32(sampleRate * frameBytes)
    .u16(frameBytes)
    .u16(bitDepth);
  if (!extensible) return body.finish();
  const speakers = channelMaskOf(channels, foreign) ?? (channels < 32 ? 2 ** channels - 1 : 0);
  return body.u16(22).u16(bitDepth).u32(speakers).u16(encoding).bytes(formatGuidTail).finish();
}

/**
 * Returns the channel mask of the original file, if the number of channels is the same. It may be 0: no assigned
 * speakers.
 */
function channelMaskOf(
  channels: number,
  foreign: readonly ForeignMetadata[] | undefined,
): number | undefined {
  const masks = foreignOfKind(foreign, 'channel-mask').map(({ body }) => viewOf(body));
  return masks.find((view) => view.getUint16(0, true) === channels)?.getUint32(2, true);
}

function buildTagChunks(
  meta: MetadataRecord,
  foreign: readonly ForeignMetadata[] | undefined,
  sampleRate: number,
): Uint8Array<ArrayBuffer> {
  const record = cleanMetadata(meta);
  const xmp = buildNeededXmp(record, foreign);
  const xmpChunk = xmp && buildChunk('_PMX', xmp);
  const foreignChunks = foreignOfKind(foreign, 'wav-chunk').map((part) => {
    const isIxml = part.id === 'iXML';
    const body = isIxml ? updateIxml(part.body, record, sampleRate) : updateTagChunk(part, record);
    return body && buildChunk(part.id, body);
  });
  const chunks = [
    buildBext(record, foreign),
    buildInfo(record, foreign),
    buildCart(record, foreign),
    xmpChunk,
    ...foreignChunks,
  ];
  return joinBytes(chunks.filter((chunk) => chunk !== null));
}

/** Limits markers to the length of the audio. */
function fitMarkers(markers: readonly MarkerData[], frames: number): MarkerData[] {
  return markers.map((marker) => {
    const start = Math.min(marker.start, frames);
    return { ...marker, start, duration: Math.max(0, Math.min(marker.duration, frames - start)) };
  });
}
