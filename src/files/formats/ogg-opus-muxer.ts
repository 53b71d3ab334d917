import type { MetadataRecord } from '../../audio/state';
import { ByteSink } from './byte-sink';
import { ByteWriter, joinBytes } from './bytes';
import type { ForeignMetadata } from './foreign-metadata';
import {
  buildOggPage,
  continuedPacket,
  firstPage,
  lacingValues,
  lastPage,
  maxLacingValues,
  noPacketEnds,
} from './ogg-page';
import { utf8Bytes } from './text';
import { buildVorbisComment } from './vorbis-comment';

/** The serial number of the stream, which only has to be unique within a file. */
const serial = 0x51564f50;

/** A page is finished when it exceeds this size. Larger pages make seeking coarser. */
const targetPageBytes = 4096;

interface OpusStream {
  readonly channels: number;
  /** The encoder delay in samples, which decoders drop. */
  readonly preSkip?: number;
  readonly inputRate?: number;
  /** The length of the audio at 48 kHz. */
  readonly frames: number;
  readonly meta?: MetadataRecord;
  readonly foreign?: readonly ForeignMetadata[];
  /** The destination of the pages. */
  readonly sink?: ByteSink;
}

/** Muxes Opus packets into an Ogg file. */
export class OggOpusMuxer {
  readonly #sink: ByteSink;
  readonly #endGranule: number;
  #sequence = 0;
  #samples = 0;
  #lacing: number[] = [];
  #packets: Uint8Array[] = [];

  constructor(stream: OpusStream) {
    const { channels, preSkip = 312, inputRate = 48000, frames, meta = {}, foreign } = stream;
    this.#sink = stream.sink ?? new ByteSink();
    this.#endGranule = preSkip + frames;
    const head = buildOpusHead(channels, preSkip, inputRate);
    this.#addPage(firstPage, 0, lacingValues(head.length), [head]);
    const tags = buildOpusTagPages(serial, buildVorbisComment(meta, undefined, foreign));
    for (const page of tags) this.#sink.push(page);
    this.#sequence += tags.length;
  }

  /** Adds a packet, which must not change afterwards. `samples` is its decoded length. */
  add(packet: Uint8Array, samples: number): void {
    const lacing = lacingValues(packet.length);
    const pageBytes = this.#packets.reduce((sum, { length }) => sum + length, 0);
    if (this.#lacing.length + lacing.length > maxLacingValues || pageBytes > targetPageBytes) {
      this.#closePage(0, Math.min(this.#samples, this.#endGranule));
    }
    this.#lacing.push(...lacing);
    this.#packets.push(packet);
    this.#samples += samples;
  }

  finish(): Promise<BlobPart[]> {
    this.#closePage(lastPage, this.#endGranule);
    return this.#sink.finish();
  }

  #closePage(flags: number, granule: number): void {
    this.#addPage(flags, granule, this.#lacing, this.#packets);
    this.#lacing = [];
    this.#packets = [];
  }

  #addPage(flags: number, granule: number, lacing: readonly number[], body: readonly Uint8Array[]): void {
    this.#sink.push(buildOggPage({ flags, granule, serial, sequence: this.#sequence++, lacing, body }));
  }
}

/** Builds the pages after the first one of a stream, which contain the tags as a Vorbis comment. */
export function buildOpusTagPages(
  serial: number,
  comment: Uint8Array,
  minPages = 1,
): Uint8Array<ArrayBuffer>[] {
  const tags = joinBytes([utf8Bytes('OpusTags'), comment]);
  // Padding, since each page needs a lacing value. Readers ignore zeros after the comment.
  const padding = new Uint8Array(Math.max(0, (minPages - 1) * 255 - tags.length));
  const packet = joinBytes([tags, padding]);
  const lacing = lacingValues(packet.length);
  const pages = Math.max(minPages, Math.ceil(lacing.length / maxLacingValues));
  return Array.from({ length: pages }, (_, page) => {
    const first = Math.floor((page * lacing.length) / pages);
    const end = Math.floor(((page + 1) * lacing.length) / pages);
    return buildOggPage({
      flags: first > 0 ? continuedPacket : 0,
      granule: end === lacing.length ? 0 : noPacketEnds,
      serial,
      sequence: page + 1,
      lacing: lacing.slice(first, end),
      body: [packet.subarray(first * 255, end * 255)],
    });
  });
}

function buildOpusHead(channels: number, preSkip: number, inputRate: number): Uint8Array<ArrayBuffer> {
  const outputGain = 0;
  const mappingFamily = 0;
  return new ByteWriter('little-endian')
    .name('OpusHead')
    .bytes([1, channels])
    .u16(preSkip)
    .u32(inputRate)
    .u16(outputGain)
    .u8(mappingFamily)
    .finish();
}
