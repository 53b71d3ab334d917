import moduleUrl from '../../build/dsp.wasm?url';
import { UserError } from '../core/command';
import { loadFailedText } from '../core/failure-text';
import type { DspExports } from './dsp-exports';
import { getResamplerSettings, type ResamplerSettings } from './resampler-settings';
import { StreamResampler } from './stream-resampler';

/** A block in the module's memory. The caller frees it. */
export interface DspBuffer<View> {
  readonly ptr: number;
  /** The number of elements. */
  readonly n: number;
  /** A view of the block, valid until the next call into the module. */
  view(): View;
  free(): void;
}

/** An FFT analyzer that reuses its buffers. */
export interface SpectrumAnalyzer {
  readonly size: number;
  /** size / 2 + 1; bin k lies at k * rate / size Hz. */
  readonly bins: number;
  /** The level of each bin in dB for the first `size` samples. */
  frame(samples: Float32Array): Float32Array;
  /** `count` columns of bytes, one every `hop` samples: 0 is `floorDb` and below, 255 is 0 dB and above. */
  columns(samples: Float32Array, hop: number, count: number, floorDb?: number): Uint8Array<ArrayBuffer>;
  /** Each bin's mean level over frames that begin every `hop` samples, in dB. */
  average(samples: Float32Array, hop: number, frames: number): Float32Array<ArrayBuffer>;
  free(): void;
}

/** A table that an effect needs beside its parameters. */
export interface EffectTable {
  readonly slot: number;
  readonly values: Float32Array;
}

export interface RunEffectOptions {
  data?: readonly EffectTable[];
  /** The length of the tail to keep after the input, in frames. */
  tail?: number;
  onProgress?: (fraction: number) => void;
  /** Frames processed at a time. */
  block?: number;
}

/** An effect for streamed audio, from `startEffect`. */
export interface StartedEffect {
  /** In frames. */
  readonly latency: number;
  /** Processes the next samples of its channels in place. */
  process(channels: readonly Float32Array[], options?: Pick<RunEffectOptions, 'block' | 'onProgress'>): void;
  free(): void;
}

/** One instance of the DSP module, for use on one thread. */
export class DspModule {
  /** The raw exports of the module. */
  readonly x: DspExports;

  constructor(instance: WebAssembly.Instance) {
    this.x = instance.exports as unknown as DspExports;
  }

  get memory(): ArrayBuffer {
    return this.x.memory.buffer as ArrayBuffer;
  }

  floats(n: number): DspBuffer<Float32Array<ArrayBuffer>> {
    return this.allocate(n, Math.max(4, 4 * n), (ptr) => new Float32Array(this.memory, ptr, n));
  }

  bytes(n: number): DspBuffer<Uint8Array<ArrayBuffer>> {
    return this.allocate(n, Math.max(1, n), (ptr) => new Uint8Array(this.memory, ptr, n));
  }

  /** A copy of the samples in the module's memory. */
  copyIn(samples: ArrayLike<number>): DspBuffer<Float32Array<ArrayBuffer>> {
    const buffer = this.floats(samples.length);
    buffer.view().set(samples);
    return buffer;
  }

  /** Windows: 0 Hann, 1 Hamming, 2 Blackman, 3 Blackman-Harris, 4 rectangular. */
  analyzer(size: number, window = 0): SpectrumAnalyzer {
    const { x } = this;
    const bins = size / 2 + 1;
    const buffer = this.floats(size + bins);
    const handle = x.spec_new(size, window);
    return {
      size,
      bins,
      frame: (samples) => {
        const view = buffer.view();
        view.fill(0, 0, size).set(samples.subarray(0, size));
        x.spec_frame(handle, buffer.ptr, size, buffer.ptr + 4 * size);
        return buffer.view().slice(size);
      },
      columns: (samples, hop, count, floorDb = -120) =>
        this.withBuffers((keep) => {
          const source = keep(this.copyIn(samples));
          const out = keep(this.bytes(count * bins));
          x.spec_columns(handle, source.ptr, samples.length, hop, count, floorDb, out.ptr);
          return out.view().slice();
        }),
      average: (samples, hop, frames) =>
        this.withBuffers((keep) => {
          const source = keep(this.copyIn(samples));
          x.spec_average(handle, source.ptr, samples.length, hop, frames, buffer.ptr + 4 * size);
          return buffer.view().slice(size);
        }),
      free: () => {
        x.spec_free(handle);
        buffer.free();
      },
    };
  }

  /** Resamples one channel. */
  resample(
    samples: Float32Array,
    fromRate: number,
    toRate: number,
    outLength = Math.round((samples.length * toRate) / fromRate),
    settings: Partial<ResamplerSettings> = {},
  ): Float32Array<ArrayBuffer> {
    const converted = new Float32Array(outLength);
    const resampler = new StreamResampler(this, fromRate, toRate, { ...getResamplerSettings(), ...settings });
    let length = 0;
    const append = (piece: Float32Array) => {
      converted.set(piece.subarray(0, outLength - length), length);
      length = Math.min(outLength, length + piece.length);
    };
    try {
      resampler.process(samples, append);
      resampler.flush(append);
    } finally {
      resampler.free();
    }
    return converted;
  }

  /**
   * Runs an effect over whole channels. Its latency is compensated. The result is `tail` frames longer than the input.
   */
  runEffect(
    kind: number,
    rate: number,
    channels: readonly Float32Array[],
    params: readonly number[],
    { data, tail = 0, onProgress, block }: RunEffectOptions = {},
  ): Float32Array<ArrayBuffer>[] {
    const effect = this.startEffect(kind, rate, channels.length, params, data);
    try {
      const rendered = channels.map((channel) => {
        const samples = new Float32Array(channel.length + tail + effect.latency);
        samples.set(channel);
        return samples;
      });
      effect.process(rendered, { onProgress, block });
      return rendered.map((samples) => samples.slice(effect.latency));
    } finally {
      effect.free();
    }
  }

  /** Starts an effect for streamed audio. */
  startEffect(
    kind: number,
    rate: number,
    channels: number,
    params: readonly number[],
    data: readonly EffectTable[] = [],
  ): StartedEffect {
    const { x } = this;
    const effect = x.fx_new(kind, rate, channels);
    if (!effect) throw new Error(`Unknown effect kind ${kind}`);
    const free = () => x.fx_free(effect);
    try {
      for (const { slot, values } of data) {
        this.withBuffers((keep) => x.fx_data(effect, slot, keep(this.copyIn(values)).ptr, values.length));
      }
    } catch (error) {
      free();
      throw error;
    }
    params.forEach((value, index) => x.fx_set(effect, index, value));
    x.fx_reset(effect);
    return {
      latency: x.fx_latency(effect),
      process: (samples, options) => this.processInPlace(effect, samples, options),
      free,
    };
  }

  /**
   * The minimum, maximum, sum and sum of squares of one channel, and the numbers of samples that may be clipped or are
   * not finite.
   */
  stats(samples: Float32Array): number[] {
    return this.withBuffers((keep) => {
      const source = keep(this.copyIn(samples));
      const out = keep(this.floats(6));
      this.x.stats_block(source.ptr, samples.length, out.ptr);
      return Array.from(out.view());
    });
  }

  /** The peak of each block of `block` samples. The last one may be shorter. */
  peaks(samples: Float32Array, block: number): Float32Array<ArrayBuffer> {
    return this.withBuffers((keep) => {
      const source = keep(this.copyIn(samples));
      const out = keep(this.floats(Math.ceil(samples.length / block)));
      this.x.special_peaks(source.ptr, samples.length, block, out.ptr);
      return out.view().slice();
    });
  }

  private processInPlace(
    effect: number,
    channels: readonly Float32Array[],
    { block = 8192, onProgress }: Pick<RunEffectOptions, 'block' | 'onProgress'> = {},
  ): void {
    const { length } = channels[0];
    this.withBuffers((keep) => {
      const scratch = keep(this.floats(channels.length * block));
      for (let start = 0; start < length; start += block) {
        const frames = Math.min(block, length - start);
        const input = scratch.view();
        channels.forEach((channel, c) => input.set(channel.subarray(start, start + frames), c * frames));
        this.x.fx_process(effect, scratch.ptr, frames);
        const output = scratch.view();
        channels.forEach((channel, c) => channel.set(output.subarray(c * frames, (c + 1) * frames), start));
        onProgress?.((start + frames) / length);
      }
    });
  }

  private allocate<View>(n: number, bytes: number, view: (ptr: number) => View): DspBuffer<View> {
    // Sizes have 32 bits in the module, so 4 GiB would become 0.
    const ptr = bytes < 2 ** 32 ? this.x.mem_alloc(bytes) >>> 0 : 0;
    if (ptr === 0) throw new Error('Out of DSP memory');
    return { ptr, n, view: () => view(ptr), free: () => this.x.mem_free(ptr, bytes) };
  }

  /** Frees all buffers passed to `keep` when `work` ends or throws. */
  withBuffers<Result>(
    work: (keep: <Buffer extends DspBuffer<unknown>>(buffer: Buffer) => Buffer) => Result,
  ): Result {
    const kept: DspBuffer<unknown>[] = [];
    try {
      return work((buffer) => {
        kept.push(buffer);
        return buffer;
      });
    } finally {
      for (const buffer of kept) buffer.free();
    }
  }
}

let compiled: Promise<WebAssembly.Module> | undefined;
let loaded: Promise<DspModule> | undefined;

/** The compiled module, to be sent to other threads. Fetched once; after a failure the next call tries again. */
export function compileDspModule(): Promise<WebAssembly.Module> {
  compiled ??= fetchModule().catch((error) => {
    compiled = undefined;
    throw error;
  });
  return compiled;
}

/** The shared instance of this thread. */
export function loadDsp(): Promise<DspModule> {
  loaded ??= instantiate().catch((error) => {
    loaded = undefined;
    throw error;
  });
  return loaded;
}

async function instantiate(): Promise<DspModule> {
  return new DspModule(await WebAssembly.instantiate(await compileDspModule(), {}));
}

async function fetchModule(): Promise<WebAssembly.Module> {
  const response = await fetch(moduleUrl).catch(() => null);
  if (!response?.ok) throw new UserError(loadFailedText);
  if (response.headers.get('content-type')?.startsWith('application/wasm')) {
    try {
      return await WebAssembly.compileStreaming(response.clone());
    } catch {
      // The browser is too old, or the stream broke off. The whole file may still compile.
    }
  }
  return WebAssembly.compile(await response.arrayBuffer());
}
