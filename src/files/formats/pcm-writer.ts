import { Quantizer } from '../../audio/quantizer';
import type { AudioWriter, WriterOptions } from './audio-writer';
import { ByteSink } from './byte-sink';
import { type PcmFormat, packFloats, packSteps } from './pcm-packer';

interface PcmContainer {
  /** As messages name it. */
  readonly name: string;
  readonly type: string;
  readonly littleEndian: boolean;
  readonly unsigned8?: boolean;
  /** What stands before the samples and after them. */
  readonly header: Uint8Array;
  readonly trailer: Uint8Array;
}

export function pcmBytes({ frames, channels, bitDepth = 16 }: WriterOptions): number {
  return (frames * channels * bitDepth) / 8;
}

/** Writes the samples of a file whose header tells their number in advance. */
export class PcmWriter implements AudioWriter {
  readonly #container: PcmContainer;
  readonly #format: PcmFormat;
  readonly #quantizer: Quantizer | null;
  readonly #sink = new ByteSink();
  readonly #expected: number;
  /** A block's samples as whole numbers, interleaved. */
  #steps = new Int32Array();

  constructor(options: WriterOptions, container: PcmContainer) {
    const { channels, bitDepth = 16, dither = 'triangular' } = options;
    const float = bitDepth === 32;
    this.#container = container;
    this.#format = { bitDepth, float, ...container };
    this.#quantizer = float ? null : new Quantizer(bitDepth, channels, dither);
    this.#expected = pcmBytes(options);
    this.#sink.push(container.header);
  }

  write(channels: readonly Float32Array[], frames: number): void {
    const { bitDepth, littleEndian } = this.#format;
    const count = frames * channels.length;
    const target = this.#sink.reserve((count * bitDepth) / 8);
    if (!this.#quantizer) {
      packFloats(channels, frames, littleEndian, target);
      return;
    }
    if (this.#steps.length < count) this.#steps = new Int32Array(count);
    const steps = this.#steps.subarray(0, count);
    for (const [channel, samples] of channels.entries()) {
      this.#quantizer.convert(channel, samples, frames, steps, channel, channels.length);
    }
    packSteps(steps, this.#format, target);
  }

  finish(): Blob {
    const { name, type, header, trailer } = this.#container;
    const written = this.#sink.length - header.length;
    if (written !== this.#expected) {
      throw new Error(`${name} writer received ${written} of ${this.#expected} bytes.`);
    }
    this.#sink.push(new Uint8Array(written % 2));
    this.#sink.push(trailer);
    return new Blob(this.#sink.take(), { type });
  }
}
