import encoderUrl from 'wasm-media-encoders/wasm/mp3?url&inline';

/** The exports of the compiled encoder. Samples, settings and encoded bytes are passed in its memory. */
interface Exports {
  readonly memory: WebAssembly.Memory;
  _initialize(): void;
  malloc(bytes: number): number;
  enc_init(settings: number): number;
  enc_get_pcm(encoder: number, frames: number): number;
  enc_encode(encoder: number, frames: number): number;
  enc_flush(encoder: number): number;
  enc_get_out_buf(encoder: number): number;
}

export interface Mp3Settings {
  readonly channels: 1 | 2;
  readonly sampleRate: number;
  /** Constant, in kbit/s. */
  readonly bitrate: number;
}

/** Encodes one MP3 stream. The returned arrays are views of its memory, which are valid until the next call. */
export class Mp3Encoder {
  readonly #exports: Exports;
  readonly #channels: number;
  readonly #encoder: number;

  /** Instantiates the encoder directly, because its package doesn't support 56 kbit/s. */
  static async open(settings: Mp3Settings): Promise<Mp3Encoder> {
    const { instance } = await WebAssembly.instantiate(await (await fetch(encoderUrl)).arrayBuffer(), {
      env: { emscripten_notify_memory_growth() {} },
      wasi_snapshot_preview1: {
        proc_exit(code: number) {
          throw new Error(`The MP3 encoder has ended (${code}).`);
        },
      },
    });
    return new Mp3Encoder(instance.exports as unknown as Exports, settings);
  }

  private constructor(exports: Exports, { channels, sampleRate, bitrate }: Mp3Settings) {
    this.#exports = exports;
    this.#channels = channels;
    exports._initialize();
    const settings = exports.malloc(20);
    const view = new DataView(exports.memory.buffer, settings);
    view.setInt32(0, channels, true);
    view.setInt32(4, sampleRate, true);
    view.setInt32(8, bitrate, true);
    const constant = -1;
    view.setFloat32(12, constant, true);
    // The output sample rate. By default, the encoder lowers it for low bit rates.
    view.setInt32(16, sampleRate, true);
    this.#encoder = exports.enc_init(settings);
    if (!this.#encoder) throw new Error('These settings cannot be written as MP3.');
  }

  /** Returns the input buffer of each channel for the next frames. */
  input(frames: number): Float32Array<ArrayBuffer>[] {
    const pointers = this.#exports.enc_get_pcm(this.#encoder, frames);
    const buffer = this.#exports.memory.buffer as ArrayBuffer;
    return Array.from(
      new Uint32Array(buffer, pointers, this.#channels),
      (pointer) => new Float32Array(buffer, pointer, frames),
    );
  }

  encode(frames: number): Uint8Array {
    return this.#output(this.#exports.enc_encode(this.#encoder, frames));
  }

  /** Returns the last bytes of the stream. */
  finish(): Uint8Array {
    return this.#output(this.#exports.enc_flush(this.#encoder));
  }

  #output(bytes: number): Uint8Array {
    if (bytes < 0) throw new Error(`The MP3 encoder has failed (${bytes}).`);
    const { memory, enc_get_out_buf } = this.#exports;
    return new Uint8Array(memory.buffer, enc_get_out_buf(this.#encoder), bytes);
  }
}
