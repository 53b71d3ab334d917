import { Quantizer } from '../../audio/quantizer';
import type { DspModule } from '../../engine/dsp';
import type { AudioWriter, WriterOptions } from './audio-writer';
import { ByteSink } from './byte-sink';
import { ByteWriter } from './bytes';
import { partsAt } from './foreign-parts';
import { flacBlocks } from './tags';
import { buildVorbisComment } from './vorbis-comment';

const streamInfoBytes = 34;

const vendor = 'Quavelle FLAC encoder';

const longestBlock = 2 ** 24 - 1;

/** Room for other programs to change the tags without writing the whole file anew. */
const paddingBytes = 4096;

/** Writes FLAC files with metadata. The DSP module compresses the samples, a block of its own size at a time. */
export class FlacWriter implements AudioWriter {
  readonly #options: WriterOptions;
  readonly #dsp: DspModule;
  readonly #quantizer: Quantizer;
  readonly #sink = new ByteSink();
  readonly #blockFrames: number;
  #encoder: number;
  /** Frames that wait in the encoder's input. */
  #filled = 0;

  constructor(options: WriterOptions, dsp: DspModule | null) {
    if (!dsp) throw new Error('FLAC encoding needs the DSP module.');
    const { sampleRate, channels, bitDepth = 16, dither, settings } = options;
    const bits = Math.min(24, Math.max(8, bitDepth));
    const level = Math.min(8, Math.max(0, Math.round(settings?.level ?? 5)));
    this.#options = options;
    this.#dsp = dsp;
    this.#quantizer = new Quantizer(bits, channels, dither);
    this.#encoder = dsp.x.flac_new(sampleRate, channels, bits, level);
    if (!this.#encoder) throw new Error('These settings cannot be written as FLAC.');
    this.#blockFrames = dsp.x.flac_block_size(this.#encoder);
  }

  write(channels: readonly Float32Array[], frames: number): void {
    for (let at = 0; at < frames; ) {
      const count = Math.min(frames - at, this.#blockFrames - this.#filled);
      const start = this.#dsp.x.flac_input(this.#encoder) >>> 0;
      const input = new Int32Array(this.#dsp.memory, start, channels.length * this.#blockFrames);
      channels.forEach((samples, channel) => {
        const offset = channel * this.#blockFrames + this.#filled;
        this.#quantizer.convert(channel, samples.subarray(at), count, input, offset);
      });
      at += count;
      this.#filled += count;
      if (this.#filled === this.#blockFrames) this.#encodeBlock();
    }
  }

  finish(): Blob {
    if (this.#filled > 0) this.#encodeBlock();
    // Complete only now: it tells the length, the smallest frame and the checksum of all samples.
    const streamInfo = this.#bytes(this.#dsp.x.flac_streaminfo(this.#encoder), streamInfoBytes).slice();
    this.abort();
    const { meta = {}, foreign } = this.#options;
    const withForeign = buildVorbisComment(meta, vendor, foreign);
    const tags = withForeign.length <= longestBlock ? withForeign : buildVorbisComment(meta, vendor);
    const header = new ByteWriter('big-endian')
      .name('fLaC')
      .bytes(buildBlock(flacBlocks.streamInfo, streamInfo))
      .bytes(buildBlock(flacBlocks.comments, tags));
    for (const { id, body } of partsAt(foreign, 'flac-block')) header.bytes(buildBlock(Number(id), body));
    header.bytes(buildBlock(flacBlocks.padding, new Uint8Array(paddingBytes), true));
    return new Blob([header.finish(), ...this.#sink.take()], { type: 'audio/flac' });
  }

  abort(): void {
    if (this.#encoder) this.#dsp.x.flac_free(this.#encoder);
    this.#encoder = 0;
  }

  #encodeBlock(): void {
    const length = this.#dsp.x.flac_encode(this.#encoder, this.#filled);
    this.#sink.push(this.#bytes(this.#dsp.x.flac_output(this.#encoder), length));
    this.#filled = 0;
  }

  #bytes(pointer: number, length: number): Uint8Array {
    return new Uint8Array(this.#dsp.memory, pointer >>> 0, length);
  }
}

function buildBlock(type: number, body: Uint8Array, last = false): Uint8Array<ArrayBuffer> {
  const head = new ByteWriter('big-endian').u32((((last ? 0x80 : 0) | type) << 24) | body.length);
  return head.bytes(body).finish();
}
