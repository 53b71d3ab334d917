import type { SampleChannel } from '../audio/samples';
import { cancellation, UserError } from '../core/command';
import { createYielder } from '../core/yielder';
import type { DspModule } from '../engine/dsp';
import { curveGainAt } from './filter-design';
import type { CurvePoint } from './params';

/** The spectrum of a noise, measured where there is nothing else. */
export interface NoisePrint {
  /** Unique while the page lives: it names what kernels are sent. */
  readonly id: number;
  /** Of the audio that it was measured in. */
  readonly rate: number;
  /** Frames of a transform: a power of two from 256 on. */
  readonly fftSize: number;
  /** How many transforms were averaged. */
  readonly frames: number;
  readonly seconds: number;
  /** The mean power of each bin, a channel each. */
  readonly channels: readonly Float32Array[];
}

const minFftSize = 256;
let lastId = 0;

interface MeasureOptions {
  fftSize?: number;
  signal?: AbortSignal;
  onProgress?(fraction: number): void;
}

/** Measures noise on the page, which draws and answers meanwhile. Short noise gets a smaller transform. */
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
      // Each piece reaches as far into the next as a transform that begins in it.
      for (let from = 0; from + fftSize <= length; from += step) {
        const samples = channel.toArray(from, Math.min(length, from + step + fftSize - hop));
        // An offset is no noise. If it went with the noise, the edges of a cleaned range would click.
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

/** The print as its file holds it. */
export function serializeNoisePrint({ rate, fftSize, frames, seconds, channels }: NoisePrint): object {
  const bins = channels.map((powers) => Array.from(powers, (power) => Number(power.toPrecision(6))));
  return { type: fileType, version: 1, rate, fftSize, frames, seconds, channels: bins };
}

/** Reads a print out of its file. */
export function parseNoisePrint(file: unknown): NoisePrint {
  const content = (typeof file === 'string' ? readJson(file) : file) ?? {};
  const { type, channels } = content as { type?: unknown; channels?: unknown };
  const number = (field: string) => Number((content as Record<string, unknown>)[field]);
  const fftSize = number('fftSize');
  const rate = number('rate');
  // Kernels count in 32 bits, where a greater number is infinite.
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

/** Null for what is no such text. */
function readJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

const tables = new WeakMap<NoisePrint, { curve: string; table: Float32Array<ArrayBuffer> }>();

/**
 * A print as the kernel reads it: size, channels, rate and bins a channel, then the powers. The curve raises and lowers
 * them, in dB by frequency. The same print and curve give the same array, since live effects ask at every change.
 */
export function noisePrintBlob(print: NoisePrint, curve: readonly CurvePoint[]): Float32Array<ArrayBuffer> {
  const curveKey = isFlatCurve(curve) ? '' : JSON.stringify(curve);
  const cached = tables.get(print);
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
  tables.set(print, { curve: curveKey, table });
  return table;
}

export function isFlatCurve(curve: readonly CurvePoint[]): boolean {
  return curve.every(({ g }) => g === 0);
}
