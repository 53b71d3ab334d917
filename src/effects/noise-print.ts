import type { SampleChannel } from '../audio/samples';
import { cancellation, UserError } from '../core/command';
import { createYielder } from '../core/yielder';
import type { DspModule } from '../engine/dsp';
import { curveGainAt } from './filter-design';
import type { CurvePoint } from './params';

/** The average power spectrum of a noise, measured where nothing else sounds. */
export interface NoisePrint {
  /** Unique until the page closes. Part of the ids of kernel data. */
  readonly id: number;
  /** The sample rate of the measured audio. */
  readonly rate: number;
  /** A power of two, at least 256. */
  readonly fftSize: number;
  /** The number of averaged transforms. */
  readonly frames: number;
  readonly seconds: number;
  /** The mean power of each bin, for each channel. */
  readonly channels: readonly Float32Array[];
}

const minFftSize = 256;
let lastId = 0;

interface MeasureOptions {
  fftSize?: number;
  signal?: AbortSignal;
  onProgress?(fraction: number): void;
}

/**
 * Measures noise in the page's thread, and yields to the event loop between pieces. Short noise gets a smaller
 * transform.
 */
export async function measureNoisePrint(
  dsp: DspModule,
  channels: readonly SampleChannel[],
  rate: number,
  { fftSize: maxFftSize = 4096, signal, onProgress }: MeasureOptions = {},
): Promise<NoisePrint> {
  const length = channels[0]?.length ?? 0;
  let fftSize = maxFftSize;
  while (fftSize > minFftSize && fftSize > length) fftSize /= 2;
  if (length < fftSize) {
    throw new UserError('Select at least a few milliseconds of noise to capture a noise print.');
  }
  const hop = fftSize / 4;
  const step = 64 * hop;
  const pause = createYielder();
  const sums = dsp.floats(fftSize / 2 + 1);
  let frames = 0;
  try {
    const measured: Float32Array[] = [];
    for (const [index, channel] of channels.entries()) {
      sums.view().fill(0);
      frames = 0;
      const offset = meanOf(channel);
      // Pieces overlap, so that transforms can span their boundaries.
      for (let from = 0; from + fftSize <= length; from += step) {
        const samples = channel.toArray(from, Math.min(length, from + step + fftSize - hop));
        // Excludes the DC offset. If it were removed with the noise, the edges of a processed range would click.
        const piece = dsp.copyIn(samples.map((sample) => sample - offset));
        frames += dsp.x.rs_noise_profile(piece.ptr, piece.n, fftSize, sums.ptr);
        piece.free();
        onProgress?.((index + from / length) / channels.length);
        await pause();
        if (signal?.aborted) throw cancellation();
      }
      measured.push(sums.view().map((sum) => sum / frames));
    }
    onProgress?.(1);
    return { id: ++lastId, rate, fftSize, frames, seconds: length / rate, channels: measured };
  } finally {
    sums.free();
  }
}

function meanOf(channel: SampleChannel): number {
  let sum = 0;
  channel.forEachRun(0, channel.length, (samples) => {
    for (let i = 0; i < samples.length; i++) sum += samples[i];
  });
  return sum / channel.length;
}

const fileType = 'quavelle-noise-print';

/** Converts a noise print to the content of its file. */
export function serializeNoisePrint({ rate, fftSize, frames, seconds, channels }: NoisePrint): object {
  const bins = channels.map((powers) => Array.from(powers, (power) => Number(power.toPrecision(6))));
  return { type: fileType, version: 1, rate, fftSize, frames, seconds, channels: bins };
}

/** Parses and validates the content of a noise print file. */
export function parseNoisePrint(file: unknown): NoisePrint {
  const content = (typeof file === 'string' ? readJson(file) : file) ?? {};
  const { type, channels } = content as { type?: unknown; channels?: unknown };
  const number = (field: string) => Number((content as Record<string, unknown>)[field]);
  const fftSize = number('fftSize');
  const rate = number('rate');
  // Kernels use 32-bit floats, where larger numbers are infinite.
  const isPower = (value: unknown) =>
    typeof value === 'number' && value >= 0 && Number.isFinite(Math.fround(value));
  const isValid =
    type === fileType &&
    fftSize >= minFftSize &&
    Number.isInteger(Math.log2(fftSize)) &&
    rate > 0 &&
    Number.isFinite(rate) &&
    Array.isArray(channels) &&
    channels.length > 0 &&
    channels.every((bins) => Array.isArray(bins) && bins.length === fftSize / 2 + 1 && bins.every(isPower));
  if (!isValid) throw new UserError('This file is not a noise print saved by Quavelle.');
  return {
    id: ++lastId,
    rate,
    fftSize,
    frames: number('frames') || 0,
    seconds: number('seconds') || 0,
    channels: channels.map((bins) => Float32Array.from(bins)),
  };
}

/** Returns null for invalid JSON. */
function readJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

const tableCache = new WeakMap<NoisePrint, { curve: string; table: Float32Array<ArrayBuffer> }>();

/**
 * Packs a noise print for the kernel: size, channels, rate and bins per channel, then the powers, which the curve
 * raises or lowers in dB. The last table of each print is cached, since live effects request it at every change.
 */
export function noisePrintBlob(print: NoisePrint, curve: readonly CurvePoint[]): Float32Array<ArrayBuffer> {
  const curveKey = isFlatCurve(curve) ? '' : JSON.stringify(curve);
  const cached = tableCache.get(print);
  if (cached?.curve === curveKey) return cached.table;
  const { fftSize, rate, channels } = print;
  const bins = fftSize / 2 + 1;
  const table = new Float32Array(4 + channels.length * bins);
  table.set([fftSize, channels.length, rate, bins]);
  for (let bin = 0; bin < bins; bin++) {
    const frequency = Math.max(1, (bin * rate) / fftSize);
    const weight = curveKey ? 10 ** (curveGainAt(curve, frequency) / 10) : 1;
    channels.forEach((powers, c) => {
      table[4 + c * bins + bin] = powers[bin] * weight;
    });
  }
  tableCache.set(print, { curve: curveKey, table });
  return table;
}

export function isFlatCurve(curve: readonly CurvePoint[]): boolean {
  return curve.every(({ g }) => g === 0);
}
