import type { MetadataRecord } from '../../audio/state';
import { aacPacketFrames, audioSpecificConfig } from './aac';
import { ByteSink } from './byte-sink';
import { ByteWriter } from './bytes';
import type { ForeignMetadata } from './foreign-metadata';
import { buildBox, buildFullBox } from './mp4-boxes';
import { buildMp4Tags } from './mp4-tags';
import { utf8Bytes } from './text';

interface AacTrack {
  readonly sampleRate: number;
  readonly channels: number;
  /** The AudioSpecificConfig, if the encoder provides one. */
  readonly config?: Uint8Array;
  /** The length of the audio. */
  readonly frames: number;
  /** The encoder delay, which players skip. */
  readonly priming?: number;
  /** In bits a second. */
  readonly bitrate?: number;
  readonly meta?: MetadataRecord;
  readonly foreign?: readonly ForeignMetadata[];
  /** The destination of the packets. */
  readonly sink?: ByteSink;
}

/** Muxes AAC packets into an MP4 file: first the metadata, then all packets as one chunk. */
export class Mp4AudioMuxer {
  readonly #track: AacTrack;
  readonly #sink: ByteSink;
  readonly #packetSizes: number[] = [];

  constructor(track: AacTrack) {
    this.#track = track;
    this.#sink = track.sink ?? new ByteSink();
  }

  add(packet: Uint8Array): void {
    this.#packetSizes.push(packet.length);
    this.#sink.push(packet);
  }

  async finish(): Promise<BlobPart[]> {
    const mediaBytes = this.#sink.length + 8;
    if (mediaBytes > 0xffffffff) throw new Error('M4A files are limited to 4 GB.');
    const type = buildBox('ftyp', utf8Bytes('M4A \0\0\0\0M4A mp42isom'));
    // `moov` contains the offset of the first packet, which depends on the size of `moov`.
    const movieBytes = buildMovie(this.#track, this.#packetSizes, 0).length;
    const movie = buildMovie(this.#track, this.#packetSizes, type.length + movieBytes + 8);
    const mediaHeader = new ByteWriter('big-endian').u32(mediaBytes).name('mdat').finish();
    return [type, movie, mediaHeader, ...(await this.#sink.finish())];
  }
}

const identityMatrix = [0x10000, 0, 0, 0, 0x10000, 0, 0, 0, 0x40000000];

function createWriter(): ByteWriter {
  return new ByteWriter('big-endian');
}

function words(values: readonly number[]): Uint8Array<ArrayBuffer> {
  const body = createWriter();
  for (const value of values) body.u32(value);
  return body.finish();
}

function buildMovie(
  track: AacTrack,
  packetSizes: readonly number[],
  firstPacketAt: number,
): Uint8Array<ArrayBuffer> {
  const { sampleRate, frames, priming = 0, meta = {} } = track;
  const movieHeader = createWriter()
    .bytes(words([0, 0, sampleRate, frames, 0x10000]))
    .u16(0x100)
    .zeros(10)
    .bytes(words(identityMatrix))
    .zeros(24)
    .u32(2);
  const trackHeader = createWriter()
    .bytes(words([0, 0, 1, 0, frames]))
    .zeros(12)
    .u16(0x100)
    .u16(0)
    .bytes(words([...identityMatrix, 0, 0]));
  const tags = buildMp4Tags(meta, track.foreign);
  return buildBox(
    'moov',
    buildFullBox('mvhd', 0, movieHeader.finish()),
    buildBox(
      'trak',
      buildFullBox('tkhd', 7, trackHeader.finish()),
      buildBox('edts', buildFullBox('elst', 0, words([1, frames, priming, 0x10000]))),
      buildMedia(track, packetSizes, firstPacketAt),
    ),
    ...(tags ? [tags] : []),
  );
}

function buildMedia(
  track: AacTrack,
  packetSizes: readonly number[],
  firstPacketAt: number,
): Uint8Array<ArrayBuffer> {
  const count = packetSizes.length;
  const undetermined = 0x55c4;
  const header = createWriter()
    .bytes(words([0, 0, track.sampleRate, count * aacPacketFrames]))
    .u16(undetermined)
    .u16(0);
  const handler = createWriter().u32(0).name('soun').zeros(12).name('SoundHandler\0');
  const largestPacket = packetSizes.reduce((largest, size) => Math.max(largest, size), 0);
  return buildBox(
    'mdia',
    buildFullBox('mdhd', 0, header.finish()),
    buildFullBox('hdlr', 0, handler.finish()),
    buildBox(
      'minf',
      buildFullBox('smhd', 0, words([0])),
      buildBox('dinf', buildFullBox('dref', 0, words([1]), buildFullBox('url ', 1))),
      buildBox(
        'stbl',
        buildFullBox('stsd', 0, words([1]), buildSampleEntry(track, largestPacket)),
        buildFullBox('stts', 0, words([1, count, aacPacketFrames])),
        buildFullBox('stsc', 0, words([1, 1, count, 1])),
        buildFullBox('stsz', 0, words([0, count, ...packetSizes])),
        buildFullBox('stco', 0, words([1, firstPacketAt])),
      ),
    ),
  );
}

function buildSampleEntry(track: AacTrack, largestPacket: number): Uint8Array<ArrayBuffer> {
  const { sampleRate, channels } = track;
  const entry = createWriter()
    .zeros(6)
    .u16(1)
    .zeros(8)
    .u16(channels)
    .u16(16)
    .u32(0)
    .u32(Math.min(65535, sampleRate) * 65536);
  return buildBox(
    'mp4a',
    entry.finish(),
    buildFullBox('esds', 0, buildStreamDescriptor(track, largestPacket)),
  );
}

/** Builds the elementary stream descriptor for decoders: nested descriptors, each with a tag number. */
function buildStreamDescriptor(track: AacTrack, largestPacket: number): Uint8Array<ArrayBuffer> {
  const { sampleRate, channels, bitrate = 192000 } = track;
  const config = track.config ?? audioSpecificConfig(sampleRate, channels);
  const mpeg4Audio = 0x40;
  const audioStream = 0x15;
  const decoder = createWriter()
    .bytes([mpeg4Audio, audioStream])
    .bytes([largestPacket >> 16, largestPacket >> 8, largestPacket])
    .u32(bitrate)
    .u32(bitrate)
    .bytes(buildDescriptor(5, config));
  const stream = createWriter()
    .u16(1)
    .u8(0)
    .bytes(buildDescriptor(4, decoder.finish()))
    .bytes(buildDescriptor(6, new Uint8Array([2])));
  return buildDescriptor(3, stream.finish());
}

function buildDescriptor(tag: number, body: Uint8Array): Uint8Array<ArrayBuffer> {
  const size = [21, 14, 7, 0].map((shift) => ((body.length >> shift) & 0x7f) | (shift > 0 ? 0x80 : 0));
  return createWriter().u8(tag).bytes(size).bytes(body).finish();
}
