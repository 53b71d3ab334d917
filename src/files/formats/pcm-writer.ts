import type { AudioWriter, WriterOptions } from './audio-writer';
import { ByteSink } from './byte-sink';
import { encodeInThisThread } from './encode-piece';
import { EncodingQueue } from './encoding-queue';

interface PcmContainer {
  /** The name for error messages. */
  readonly name: string;
  readonly type: string;
  readonly littleEndian: boolean;
  readonly unsigned8?: boolean;
  /** The bytes before and after the samples. */
  readonly header: Uint8Array<ArrayBuffer>;
  readonly trailer: Uint8Array<ArrayBuffer>;
}

export function pcmBytes({ frames, channels, bitDepth = 16 }: WriterOptions): number {
  return (frames * channels * bitDepth) / 8;
}

/** Writes a file with uncompressed samples, whose number is already in the header. */
export class PcmWriter implements AudioWriter {
  readonly #container: PcmContainer;
  readonly #expectedBytes: number;
  readonly #queue: EncodingQueue;
  readonly #sink: ByteSink;

  constructor(options: WriterOptions, container: PcmContainer, encoder = encodeInThisThread()) {
    const { sampleRate, bitDepth = 16, dither = 'triangular', sink = new ByteSink() } = options;
    const { littleEndian, unsigned8 } = container;
    const codec = {
      kind: 'pcm',
      sampleRate,
      bitDepth,
      float: bitDepth === 32,
      littleEndian,
      unsigned8,
      dither,
    } as const;
    this.#container = container;
    this.#expectedBytes = pcmBytes(options);
    this.#sink = sink;
    sink.push(container.header);
    this.#queue = new EncodingQueue(codec, options, encoder, ({ bytes }) => sink.push(bytes));
  }

  write(channels: readonly Float32Array[], frames: number): Promise<void> {
    return this.#queue.write(channels, frames);
  }

  async finish(): Promise<Blob> {
    await this.#queue.finish();
    const { name, type, header, trailer } = this.#container;
    const written = this.#sink.length - header.length;
    if (written !== this.#expectedBytes) {
      throw new Error(`${name} writer received ${written} of ${this.#expectedBytes} bytes.`);
    }
    this.#sink.push(new Uint8Array(written % 2));
    this.#sink.push(trailer);
    return new Blob(await this.#sink.finish(), { type });
  }
}
