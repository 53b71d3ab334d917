import { isWebKitOnLinux } from '../decode/webkit-on-linux';
import { aacPacketFrames } from './aac';
import type { AudioWriter, WriterOptions } from './audio-writer';
import { Mp4AudioMuxer } from './mp4-muxer';
import { OggOpusMuxer } from './ogg-opus-muxer';
import { opusPacketFrames, opusPreSkip } from './opus-head';
import { latin1Text } from './text';

/** The formats that the browser's encoder (WebCodecs) supports. The container is written here. */
export type PlatformFormat = 'opus' | 'm4a';

/** Backpressure: the maximum number of blocks queued in the encoder, which amounts to a few seconds of audio. */
const maxQueuedBlocks = 8;

/** Silence encoded after the audio, longer than the delay of any encoder. */
const flushFrames = 4096;

/** The delay of AAC encoders, in frames. */
const aacDelay = isWebKitOnLinux ? 1600 : 2112;

const defaultBitrates = { opus: 128, m4a: 192 };

function platformEncoderConfig(
  format: PlatformFormat,
  sampleRate: number,
  channels: number,
  bitrate: number,
): AudioEncoderConfig {
  const shared = { numberOfChannels: channels, bitrate };
  return format === 'opus'
    ? { ...shared, codec: 'opus', sampleRate: 48000, opus: { frameDuration: 20000, complexity: 10 } }
    : { ...shared, codec: 'mp4a.40.2', sampleRate, aac: { format: 'aac' } };
}

/** Whether this browser encodes the format. `bitrate` is in bits a second. */
export async function canEncodeWithPlatformEncoder(
  format: PlatformFormat,
  sampleRate = 48000,
  channels = 2,
  bitrate = 128000,
): Promise<boolean> {
  if (typeof AudioEncoder === 'undefined') return false;
  const config = platformEncoderConfig(format, sampleRate, channels, bitrate);
  return AudioEncoder.isConfigSupported(config).then(
    ({ supported }) => supported === true,
    () => false,
  );
}

/** A muxer for encoded packets. */
interface PacketMuxer {
  add(packet: Uint8Array, samples: number): void;
  finish(): Promise<BlobPart[]>;
}

/** Encodes audio by the browser's encoder, and muxes the packets. */
abstract class PlatformEncoderWriter implements AudioWriter {
  protected readonly options: WriterOptions;
  protected readonly channels: number;
  protected readonly bitrate: number;
  protected abstract readonly codecName: string;
  protected abstract readonly type: string;
  /** The encoder delay in samples, which appears before the decoded audio. */
  protected abstract priming: number;
  readonly #format: PlatformFormat;
  #encoder: AudioEncoder | null = null;
  #failure: unknown = null;
  #muxer: PacketMuxer | null = null;
  #framesIn = 0;
  #samplesOut = 0;

  constructor(format: PlatformFormat, options: WriterOptions) {
    this.#format = format;
    this.options = options;
    this.channels = Math.min(2, options.channels);
    this.bitrate = Math.round((options.settings?.bitrate ?? defaultBitrates[format]) * 1000);
  }

  /** Creates the muxer, with the decoder configuration if the encoder provides one. */
  protected abstract createMuxer(description: Uint8Array | undefined): PacketMuxer;

  /**
   * Returns the decoded length of a packet. The packet's own duration is unreliable: some encoders report that of their
   * input.
   */
  protected abstract packetSamples(packet: Uint8Array): number;

  async init(): Promise<void> {
    if (typeof AudioEncoder === 'undefined') {
      throw new Error('This browser cannot encode this format (WebCodecs is not available).');
    }
    const { sampleRate } = this.options;
    if (!(await canEncodeWithPlatformEncoder(this.#format, sampleRate, this.channels, this.bitrate))) {
      throw new Error(`This browser cannot encode ${this.codecName} audio with these settings.`);
    }
    this.#encoder = new AudioEncoder({
      output: (packet, metadata) => this.#addPacket(packet, metadata),
      error: (error) => (this.#failure ??= error),
    });
    this.#encoder.configure(platformEncoderConfig(this.#format, sampleRate, this.channels, this.bitrate));
  }

  async write(channels: readonly Float32Array[], frames: number): Promise<void> {
    if (this.#failure) throw this.#failure;
    const { sampleRate } = this.options;
    const data = new Float32Array(frames * this.channels);
    for (let channel = 0; channel < this.channels; channel++) {
      data.set(channels[channel].subarray(0, frames), channel * frames);
    }
    const block = new AudioData({
      format: 'f32-planar',
      sampleRate,
      numberOfChannels: this.channels,
      numberOfFrames: frames,
      timestamp: Math.round((this.#framesIn / sampleRate) * 1e6),
      data,
    });
    this.#framesIn += frames;
    this.#encoder!.encode(block);
    block.close();
    while (this.#encoder!.encodeQueueSize > maxQueuedBlocks) {
      await new Promise((resolve) => setTimeout(resolve, 2));
    }
  }

  async finish(): Promise<Blob> {
    if (this.#framesIn > 0) {
      // Flushes the encoder delay. Otherwise the end of the audio would stay in the encoder.
      await this.write(Array(this.channels).fill(new Float32Array(flushFrames)), flushFrames);
      await this.#encoder!.flush().catch((error) => (this.#failure ??= error));
    }
    if (this.#failure) throw this.#failure;
    this.abort();
    if (this.#framesIn > 0 && !this.#isComplete) {
      throw new Error(`This browser encoded only a part of the audio as ${this.codecName}.`);
    }
    this.#muxer ??= this.createMuxer(undefined);
    return new Blob(await this.#muxer.finish(), { type: this.type });
  }

  abort(): void {
    if (this.#encoder?.state !== 'closed') this.#encoder?.close();
  }

  get #isComplete(): boolean {
    return this.#samplesOut >= this.priming + this.options.frames;
  }

  #addPacket(packet: EncodedAudioChunk, metadata: EncodedAudioChunkMetadata | undefined): void {
    const description = metadata?.decoderConfig?.description;
    this.#muxer ??= this.createMuxer(description && bytesOf(description));
    if (this.#isComplete) return;
    const bytes = new Uint8Array(packet.byteLength);
    packet.copyTo(bytes);
    const samples = this.packetSamples(bytes);
    this.#muxer.add(bytes, samples);
    this.#samplesOut += samples;
  }
}

function bytesOf(source: AllowSharedBufferSource): Uint8Array {
  const view = ArrayBuffer.isView(source) ? source : new Uint8Array(source);
  return new Uint8Array(view.buffer, view.byteOffset, view.byteLength).slice();
}

/** Writes Ogg Opus files, always at 48 kHz. */
export class OpusWriter extends PlatformEncoderWriter {
  protected readonly codecName = 'Opus';
  protected readonly type = 'audio/ogg';
  protected priming = 312;

  constructor(options: WriterOptions) {
    super('opus', options);
  }

  protected createMuxer(head: Uint8Array | undefined): PacketMuxer {
    if (head && head.length >= 12 && latin1Text(head.subarray(0, 8)) === 'OpusHead') {
      this.priming = opusPreSkip(head);
    }
    const { frames, meta, foreign, sink, sampleRate, sourceRate: inputRate = sampleRate } = this.options;
    return new OggOpusMuxer({
      channels: this.channels,
      preSkip: this.priming,
      inputRate,
      frames,
      meta,
      foreign,
      sink,
    });
  }

  protected packetSamples(packet: Uint8Array): number {
    return opusPacketFrames(packet);
  }
}

/** Writes M4A files with AAC audio. */
export class M4aWriter extends PlatformEncoderWriter {
  protected readonly codecName = 'AAC';
  protected readonly type = 'audio/mp4';
  protected priming: number;
  readonly #leadingSilence: number;

  constructor(options: WriterOptions) {
    super('m4a', options);
    const { frames } = options;
    this.#leadingSilence = frames && aacPacketFrames - 1 - ((aacDelay + frames - 1) % aacPacketFrames);
    this.priming = aacDelay + this.#leadingSilence;
  }

  /**
   * Adds silence at the start so that the audio ends with a whole packet. All players skip silence at the start, but
   * many play the last packet to its end.
   */
  override async init(): Promise<void> {
    await super.init();
    if (this.#leadingSilence > 0)
      await this.write(
        Array(this.channels).fill(new Float32Array(this.#leadingSilence)),
        this.#leadingSilence,
      );
  }

  protected createMuxer(config: Uint8Array | undefined): PacketMuxer {
    const { channels, bitrate, priming } = this;
    const { sampleRate, frames, meta, foreign, sink } = this.options;
    return new Mp4AudioMuxer({ sampleRate, channels, config, frames, priming, bitrate, meta, foreign, sink });
  }

  protected packetSamples(): number {
    return aacPacketFrames;
  }
}
