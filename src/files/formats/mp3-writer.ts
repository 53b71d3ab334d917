import { Quantizer } from '../../audio/quantizer';
import type { AudioWriter, WriterOptions } from './audio-writer';
import { ByteSink } from './byte-sink';
import { readBytes } from './bytes';
import { buildId3Tag, tagPadding } from './id3';
import { Mp3Encoder } from './mp3-encoder';
import { buildInfoFrame } from './mp3-info-frame';

/** Samples per channel that are encoded at a time: eight MP3 frames. */
const blockFrames = 9216;

/** The factor by which the encoder scales its input. Dividing by it preserves 16-bit samples exactly. */
const encoderScale = 32767;

/** The encoder also attenuates at lower bit rates. Pairs of the highest bit rate in kbit/s and its gain. */
const encoderGains = [
  [160, 0.95],
  [192, 0.97],
  [224, 0.98],
] as const;

/** Writes MP3 files of constant bit rate, with tags and an Info frame for gapless playback. */
export class Mp3Writer implements AudioWriter {
  readonly #options: WriterOptions;
  readonly #channels: 1 | 2;
  readonly #quantizer: Quantizer;
  readonly #sink: ByteSink;
  readonly #integers = new Int32Array(blockFrames);
  #encoder: Mp3Encoder | null = null;
  /** The divisor from 16-bit integers to the encoder's input. */
  readonly #scale: number;
  #frames = 0;

  constructor(options: WriterOptions) {
    this.#options = options;
    this.#sink = options.sink ?? new ByteSink();
    this.#channels = options.channels === 1 ? 1 : 2;
    this.#quantizer = new Quantizer(16, this.#channels, options.dither ?? 'none', {
      rate: options.sampleRate,
    });
    const [, gain] = encoderGains.find(([highest]) => this.#bitrate <= highest) ?? [0, 1];
    this.#scale = encoderScale * gain;
  }

  get #bitrate(): number {
    return this.#options.settings?.bitrate ?? 192;
  }

  async init(): Promise<void> {
    const { sampleRate } = this.#options;
    this.#encoder = await Mp3Encoder.open({ channels: this.#channels, sampleRate, bitrate: this.#bitrate });
  }

  write(channels: readonly Float32Array[], frames: number): void {
    this.#frames += frames;
    for (let at = 0; at < frames; at += blockFrames) {
      const count = Math.min(blockFrames, frames - at);
      for (const [channel, samples] of this.#encoder!.input(count).entries()) {
        this.#quantizer.convert(channel, channels[channel].subarray(at), count, this.#integers);
        for (let i = 0; i < count; i++) samples[i] = this.#integers[i] / this.#scale;
      }
      this.#sink.push(this.#encoder!.encode(count));
    }
  }

  async finish(): Promise<Blob> {
    this.#sink.push(this.#encoder!.finish());
    const stream = new Blob(await this.#sink.finish());
    const header = await readBytes(stream, 0, 4);
    const info = buildInfoFrame(header, stream.size, this.#frames);
    const tag = buildId3Tag(this.#options.meta ?? {}, tagPadding, this.#options.foreign);
    return new Blob(
      [tag, info, stream].filter((part) => part !== null),
      { type: 'audio/mpeg' },
    );
  }
}
