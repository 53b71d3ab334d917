import { gainToDb } from '../../core/decibels';
import type { DspModule } from '../dsp';
import { createLufsMeter, type LufsMeter } from './lufs-meter';
import type { ChannelStats, MeasurementKind, MeasurementOptions, MeasurementResults } from './messages';

type Samples = Float32Array<ArrayBuffer>;

/** A streaming measurement. */
export interface OpenMeasurement {
  push(channels: Samples[]): Samples[] | null;
  /** Primes the filters with the audio before the part that is measured. */
  prime?(channels: Samples[]): void;
  /** Returns the result and frees all buffers. `next`: the audio after the measured part. Default: silence. */
  close(next?: Samples[]): MeasurementResults[MeasurementKind];
}

export function openMeasurement(dsp: DspModule, options: MeasurementOptions): OpenMeasurement {
  switch (options.kind) {
    case 'stats':
      return new StatsMeasurement(dsp, options);
    case 'loudness':
      return new LoudnessMeasurement(dsp, options);
    case 'limit':
      return new LimitMeasurement(dsp, options);
    default:
      throw new Error(`Unknown measurement ${(options as { kind: string }).kind}`);
  }
}

/** The loudness meter of a measurement. */
class Loudness {
  readonly #meter: LufsMeter;
  readonly #hops: Samples[] = [];

  constructor(dsp: DspModule, { rate, channels }: MeasurementOptions) {
    this.#meter = createLufsMeter(dsp, rate, channels);
  }

  push(channels: Samples[]): void {
    this.#hops.push(this.#meter.push(channels));
  }

  prime(channels: Samples[]): void {
    this.#meter.prime(channels);
  }

  close(next?: Samples[]) {
    try {
      return { loudness: this.#meter.result(next), hops: joinSamples(this.#hops) };
    } finally {
      this.#meter.free();
    }
  }
}

class LoudnessMeasurement implements OpenMeasurement {
  readonly #dsp: DspModule;
  readonly #loudness: Loudness;
  #squares = 0;

  constructor(dsp: DspModule, options: MeasurementOptions) {
    this.#dsp = dsp;
    this.#loudness = new Loudness(dsp, options);
  }

  push(channels: Samples[]): null {
    for (const samples of channels) this.#squares += this.#dsp.stats(samples)[3];
    this.#loudness.push(channels);
    return null;
  }

  prime(channels: Samples[]): void {
    this.#loudness.prime(channels);
  }

  close(next?: Samples[]) {
    return { ...this.#loudness.close(next), latency: 0, squares: this.#squares };
  }
}

class StatsMeasurement implements OpenMeasurement {
  readonly #dsp: DspModule;
  readonly #loudness: Loudness;
  readonly #window: number;
  readonly #channels: ChannelStats[];

  constructor(dsp: DspModule, options: Extract<MeasurementOptions, { kind: 'stats' }>) {
    this.#dsp = dsp;
    this.#loudness = new Loudness(dsp, options);
    this.#window = rmsWindow(options.rate, options.windowMs);
    this.#channels = Array.from({ length: options.channels }, emptyStats);
  }

  push(channels: Samples[]): null {
    channels.forEach((samples, c) => this.#measure(this.#channels[c], samples));
    this.#loudness.push(channels);
    return null;
  }

  prime(channels: Samples[]): void {
    this.#loudness.prime(channels);
  }

  close(next?: Samples[]) {
    return { channels: this.#channels, ...this.#loudness.close(next) };
  }

  #measure(stats: ChannelStats, samples: Samples): void {
    if (samples.length === 0) return;
    const dsp = this.#dsp;
    dsp.withBuffers((keep) => {
      const { ptr } = keep(dsp.copyIn(samples));
      const out = keep(dsp.floats(6));
      dsp.x.stats_block(ptr, samples.length, out.ptr);
      const [min, max, sum, sq, clipped, bad] = out.view();
      stats.min = Math.min(stats.min, min);
      stats.max = Math.max(stats.max, max);
      stats.sum += sum;
      stats.sq += sq;
      stats.clipped += clipped;
      stats.bad += bad;
      stats.frames += samples.length;
      stats.bits = Math.max(stats.bits, dsp.x.stats_bits(ptr, samples.length));
      const window = this.#window;
      for (let end = window; end <= samples.length; end += window) {
        dsp.x.stats_rms(ptr + 4 * (end - window), window, window, out.ptr);
        countWindow(stats, out.view()[0]);
      }
    });
  }
}

/** The length of an RMS window in frames. */
export function rmsWindow(rate: number, windowMs?: number): number {
  return Math.max(1, Math.round((rate * (windowMs || 50)) / 1000));
}

function countWindow(stats: ChannelStats, rms: number): void {
  stats.rmsMin = Math.min(stats.rmsMin, rms);
  stats.rmsMax = Math.max(stats.rmsMax, rms);
  stats.rmsSum += rms;
  stats.rmsCount++;
  stats.hist[Math.min(120, Math.max(0, Math.round(gainToDb(rms) + 120)))]++;
}

function emptyStats(): ChannelStats {
  return {
    min: Number.POSITIVE_INFINITY,
    max: Number.NEGATIVE_INFINITY,
    sum: 0,
    sq: 0,
    clipped: 0,
    bad: 0,
    bits: 0,
    rmsMin: Number.POSITIVE_INFINITY,
    rmsMax: 0,
    rmsSum: 0,
    rmsCount: 0,
    frames: 0,
    hist: new Uint32Array(121),
  };
}

class LimitMeasurement implements OpenMeasurement {
  readonly #dsp: DspModule;
  readonly #loudness: Loudness;
  readonly #gain: number;
  /** 0: no limiter. */
  readonly #limiter: number;
  readonly #latency: number;

  constructor(dsp: DspModule, options: Extract<MeasurementOptions, { kind: 'limit' }>) {
    const { rate, channels, gain, limit, ceiling = 1, lookMs = 5, releaseMs = 80 } = options;
    this.#dsp = dsp;
    this.#loudness = new Loudness(dsp, options);
    this.#gain = gain;
    this.#limiter = limit ? dsp.x.lim_new(rate, channels, ceiling, lookMs, releaseMs, gain) : 0;
    this.#latency = this.#limiter ? dsp.x.lim_latency(this.#limiter) : 0;
  }

  push(channels: Samples[]): Samples[] {
    if (channels.length === 0 || channels[0].length === 0) return channels;
    if (this.#limiter) this.#limit(channels);
    else if (this.#gain !== 1) {
      for (const samples of channels) for (let i = 0; i < samples.length; i++) samples[i] *= this.#gain;
    }
    this.#loudness.push(channels);
    return channels;
  }

  close() {
    if (this.#limiter) this.#dsp.x.lim_free(this.#limiter);
    const { loudness } = this.#loudness.close();
    return { loudness, latency: this.#latency };
  }

  #limit(channels: Samples[]): void {
    const frames = channels[0].length;
    this.#dsp.withBuffers((keep) => {
      const buffer = keep(this.#dsp.floats(frames * channels.length));
      const planar = buffer.view();
      channels.forEach((samples, c) => planar.set(samples, c * frames));
      this.#dsp.x.lim_process(this.#limiter, buffer.ptr, frames);
      const limited = buffer.view();
      channels.forEach((samples, c) => samples.set(limited.subarray(c * frames, (c + 1) * frames)));
    });
  }
}

/** Concatenates arrays. */
export function joinSamples(pieces: readonly Samples[]): Samples {
  const joined = new Float32Array(pieces.reduce((length, piece) => length + piece.length, 0));
  let start = 0;
  for (const piece of pieces) {
    joined.set(piece, start);
    start += piece.length;
  }
  return joined;
}
