import { gainToDb } from '../../core/ui/decibels';
import type { DspModule } from '../dsp';
import { createLufsMeter, type LufsMeter } from './lufs-meter';
import type { ChannelStats, SessionKind, SessionOptions, SessionResults } from './messages';

type Samples = Float32Array<ArrayBuffer>;

/** An analysis that takes audio piece by piece. */
export interface OpenSession {
  push(channels: Samples[]): Samples[] | null;
  /** Frees what it holds. */
  close(): SessionResults[SessionKind];
}

export function openSession(dsp: DspModule, options: SessionOptions): OpenSession {
  switch (options.kind) {
    case 'stats':
      return new StatsSession(dsp, options);
    case 'loudness':
      return new LoudnessSession(dsp, options);
    case 'limit':
      return new LimitSession(dsp, options);
    default:
      throw new Error(`Unknown session ${(options as { kind: string }).kind}`);
  }
}

class LoudnessSession implements OpenSession {
  readonly #meter: LufsMeter;

  constructor(dsp: DspModule, { rate, channels }: SessionOptions) {
    this.#meter = createLufsMeter(dsp, rate, channels);
  }

  push(channels: Samples[]): null {
    this.#meter.push(channels);
    return null;
  }

  close() {
    const loudness = this.#meter.result();
    this.#meter.free();
    return { loudness, latency: 0 };
  }
}

class StatsSession implements OpenSession {
  readonly #dsp: DspModule;
  readonly #loudness: LoudnessSession;
  readonly #window: number;
  readonly #channels: ChannelStats[];

  constructor(dsp: DspModule, options: Extract<SessionOptions, { kind: 'stats' }>) {
    this.#dsp = dsp;
    this.#loudness = new LoudnessSession(dsp, options);
    this.#window = Math.max(1, Math.round((options.rate * (options.windowMs || 50)) / 1000));
    this.#channels = Array.from({ length: options.channels }, emptyStats);
  }

  push(channels: Samples[]): null {
    channels.forEach((samples, c) => this.#measure(this.#channels[c], samples));
    return this.#loudness.push(channels);
  }

  close() {
    return { channels: this.#channels, loudness: this.#loudness.close().loudness };
  }

  #measure(stats: ChannelStats, samples: Samples): void {
    if (samples.length === 0) return;
    const dsp = this.#dsp;
    const [min, max, sum, sq, clipped, bad] = dsp.stats(samples);
    stats.min = Math.min(stats.min, min);
    stats.max = Math.max(stats.max, max);
    stats.sum += sum;
    stats.sq += sq;
    stats.clipped += clipped;
    stats.bad += bad;
    stats.frames += samples.length;
    const source = dsp.copyIn(samples);
    const out = dsp.floats(4);
    stats.bits = Math.max(stats.bits, dsp.x.stats_bits(source.ptr, samples.length));
    dsp.x.stats_rms(source.ptr, samples.length, this.#window, out.ptr);
    const [rmsMin, rmsMax, rmsSum, count] = out.view();
    out.free();
    source.free();
    if (count > 0) {
      stats.rmsMin = Math.min(stats.rmsMin, rmsMin);
      stats.rmsMax = Math.max(stats.rmsMax, rmsMax);
      stats.rmsSum += rmsSum;
      stats.rmsCount += count;
    }
    for (let end = this.#window; end <= samples.length; end += this.#window) {
      stats.hist[levelBin(samples, end - this.#window, end)]++;
    }
  }
}

/** Where the RMS level of some samples counts in the histogram. */
function levelBin(samples: Samples, start: number, end: number): number {
  let squares = 0;
  for (let i = start; i < end; i++) squares += samples[i] * samples[i];
  const level = gainToDb(Math.sqrt(squares / (end - start)));
  return Math.min(120, Math.max(0, Math.round(level + 120)));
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

class LimitSession implements OpenSession {
  readonly #dsp: DspModule;
  readonly #loudness: LoudnessSession;
  readonly #gain: number;
  /** 0 without one. */
  readonly #limiter: number;
  readonly #latency: number;

  constructor(dsp: DspModule, options: Extract<SessionOptions, { kind: 'limit' }>) {
    const { rate, channels, gain, limit, ceiling = 1, lookMs = 5, releaseMs = 80 } = options;
    this.#dsp = dsp;
    this.#loudness = new LoudnessSession(dsp, options);
    this.#gain = gain;
    this.#limiter = limit ? dsp.x.lim_new(rate, channels, ceiling, lookMs, releaseMs, gain) : 0;
    this.#latency = this.#limiter ? dsp.x.lim_latency(this.#limiter) : 0;
  }

  push(channels: Samples[]): Samples[] {
    if (channels.length === 0 || channels[0].length === 0) return channels;
    if (this.#limiter) this.#hold(channels);
    else if (this.#gain !== 1) {
      for (const samples of channels) for (let i = 0; i < samples.length; i++) samples[i] *= this.#gain;
    }
    this.#loudness.push(channels);
    return channels;
  }

  close() {
    if (this.#limiter) this.#dsp.x.lim_free(this.#limiter);
    return { ...this.#loudness.close(), latency: this.#latency };
  }

  #hold(channels: Samples[]): void {
    const frames = channels[0].length;
    const buffer = this.#dsp.floats(frames * channels.length);
    const planar = buffer.view();
    channels.forEach((samples, c) => planar.set(samples, c * frames));
    this.#dsp.x.lim_process(this.#limiter, buffer.ptr, frames);
    const limited = buffer.view();
    channels.forEach((samples, c) => samples.set(limited.subarray(c * frames, (c + 1) * frames)));
    buffer.free();
  }
}
