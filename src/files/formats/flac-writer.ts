import type { DspModule } from '../../engine/dsp';
import type { AudioWriter, WriterOptions } from './audio-writer';
import { ByteSink } from './byte-sink';
import { ByteWriter } from './bytes';
import { encodeInThisThread } from './encode-piece';
import { type EncodedPiece, EncodingQueue } from './encoding-queue';
import { flacInput, openFlacEncoder } from './flac-encoder';
import { foreignOfKind } from './foreign-metadata';
import { flacBlocks } from './tags';
import { buildVorbisComment } from './vorbis-comment';

const streamInfoBytes = 34;

const vendor = 'Quavelle FLAC encoder';

const maxBlockBytes = 2 ** 24 - 1;

/** Padding, so that other programs can change the tags without rewriting the file. */
const paddingBytes = 4096;

/**
 * Writes FLAC files with metadata. Pieces are encoded by an `EncodingQueue`. The encoder here only computes the
 * STREAMINFO of the whole file.
 */
export class FlacWriter implements AudioWriter {
  readonly #options: WriterOptions;
  readonly #dsp: DspModule;
  readonly #queue: EncodingQueue;
  readonly #sink: ByteSink;
  #encoder: number;

  constructor(options: WriterOptions, dsp: DspModule | null, encoder = encodeInThisThread(dsp)) {
    if (!dsp) throw new Error('FLAC encoding needs the DSP module.');
    const { sampleRate, channels, frames, bitDepth = 16, dither = 'triangular', settings } = options;
    const codec = {
      kind: 'flac',
      sampleRate,
      bitDepth: Math.min(24, Math.max(8, bitDepth)),
      dither,
      level: Math.min(8, Math.max(0, Math.round(settings?.level ?? 5))),
    } as const;
    this.#options = options;
    this.#sink = options.sink ?? new ByteSink();
    this.#dsp = dsp;
    this.#encoder = openFlacEncoder(codec, channels, dsp);
    const blockFrames = dsp.x.flac_block_size(this.#encoder);
    this.#queue = new EncodingQueue(codec, { channels, frames, blockFrames }, encoder, (piece) =>
      this.#addPiece(piece),
    );
  }

  write(channels: readonly Float32Array[], frames: number): Promise<void> {
    return this.#queue.write(channels, frames);
  }

  async finish(): Promise<Blob> {
    await this.#queue.finish();
    // Complete only now, since it contains the length, the smallest frame and the checksum of all samples.
    const start = this.#dsp.x.flac_streaminfo(this.#encoder) >>> 0;
    const streamInfo = new Uint8Array(this.#dsp.memory, start, streamInfoBytes).slice();
    this.abort();
    const { meta = {}, foreign } = this.#options;
    const withForeign = buildVorbisComment(meta, vendor, foreign);
    const tags = withForeign.length <= maxBlockBytes ? withForeign : buildVorbisComment(meta, vendor);
    const header = new ByteWriter('big-endian')
      .name('fLaC')
      .bytes(buildBlock(flacBlocks.streamInfo, streamInfo))
      .bytes(buildBlock(flacBlocks.comments, tags));
    for (const { id, body } of foreignOfKind(foreign, 'flac-block'))
      header.bytes(buildBlock(Number(id), body));
    header.bytes(buildBlock(flacBlocks.padding, new Uint8Array(paddingBytes), true));
    return new Blob([header.finish(), ...(await this.#sink.finish())], { type: 'audio/flac' });
  }

  abort(): void {
    if (this.#encoder) this.#dsp.x.flac_free(this.#encoder);
    this.#encoder = 0;
  }

  #addPiece({ bytes, buffers, frames, blockBytes }: EncodedPiece): void {
    const input = flacInput(this.#encoder, this.#options.channels, this.#dsp);
    const blockFrames = input.length / this.#options.channels;
    for (const [block, length] of blockBytes.entries()) {
      input.set(buffers.integers!.subarray(block * input.length, (block + 1) * input.length));
      this.#dsp.x.flac_count(this.#encoder, Math.min(blockFrames, frames - block * blockFrames), length);
    }
    this.#sink.push(bytes);
  }
}

function buildBlock(type: number, body: Uint8Array, last = false): Uint8Array<ArrayBuffer> {
  const head = new ByteWriter('big-endian').u32((((last ? 0x80 : 0) | type) << 24) | body.length);
  return head.bytes(body).finish();
}
