import type { DspModule } from '../../engine/dsp';
import { maxTextLength } from '../values';
import {
  decayPerFrame,
  type ImpulseValues,
  normalizingGain,
  onePoleCoefficient,
  referenceRate,
  scaleResponse,
} from './rooms';

/** An impulse response from a file: one or two channels, at most eight seconds. */
export interface LoadedImpulse {
  readonly rate: number;
  readonly channels: readonly Float32Array[];
}

/** An impulse response that is available to reverbs. */
interface StoredImpulse extends LoadedImpulse {
  /** Distinguishes successive files with the same name. */
  readonly version: number;
  /** Resamples it synchronously, since reverbs can't wait for the module to load. */
  readonly dsp: DspModule;
  /**
   * A cache of the last resampled channels, the latest first. While the damping of a reverb changes, each step needs
   * the same ones.
   */
  resampled: readonly { readonly step: number; readonly channels: readonly Float32Array[] }[];
}

export const maxImpulseSeconds = 8;

/** The resampling settings, independent of the user's settings for files. */
const resampling = { quality: 50, filter: true };

/** By file name, the latest last. */
const loaded = new Map<string, StoredImpulse>();
let versions = 0;

/**
 * Makes an impulse response available to reverbs under the name of its file. It is never evicted while the page is
 * open, since any reverb may use it, also after undo.
 */
export function storeLoadedImpulse(name: string, impulse: LoadedImpulse, dsp: DspModule): void {
  loaded.delete(keyOf(name));
  loaded.set(keyOf(name), { ...impulse, version: ++versions, dsp, resampled: [] });
}

/** Increases with every loaded impulse response. Reverbs that were missing it sound different from then on. */
export function impulsesVersion(): number {
  return versions;
}

export function getLoadedImpulse(name: string): StoredImpulse | null {
  return loaded.get(keyOf(name)) ?? null;
}

/** The names, the latest first. */
export function listLoadedImpulses(): string[] {
  return [...loaded.keys()].reverse();
}

/** Effects store the name in a text parameter, which is truncated. */
function keyOf(name: string): string {
  return name.slice(0, maxTextLength);
}

/**
 * Prepares a loaded impulse response for kernels: applies size and damping, and normalizes its loudness independently
 * of the sample rate.
 */
export function prepareLoadedImpulse(
  impulse: StoredImpulse,
  values: ImpulseValues,
  rate: number,
): Float32Array<ArrayBuffer> {
  const response = dampedResponse(impulse, values, rate);
  const measured = referenceRate(rate);
  const gain = normalizingGain(measured === rate ? response : dampedResponse(impulse, values, measured));
  return scaleResponse(response, (gain * Math.sqrt(48000 * measured)) / rate);
}

function dampedResponse(
  impulse: StoredImpulse,
  values: ImpulseValues,
  rate: number,
): Float32Array<ArrayBuffer> {
  const { dampLF, dampHF, roomSize } = values;
  // The room size changes the duration.
  const step = (100 * impulse.rate) / (roomSize * rate);
  const frames = Math.floor((impulse.channels[0].length - 1) / step);
  const length = Math.max(1, Math.min(Math.round(maxImpulseSeconds * rate), frames));
  const seconds = length / rate;
  const lowDecay = dampLF > 0 ? decayPerFrame(Math.max(0.05, seconds * (1 - 0.009 * dampLF)), rate) : 1;
  const highDecay = dampHF > 0 ? decayPerFrame(Math.max(0.03, seconds * (1 - 0.0095 * dampHF)), rate) : 1;
  const low = onePoleCoefficient(250, rate);
  const high = onePoleCoefficient(4000, rate);
  const channels = resampleChannels(impulse, step, rate, length);
  const response = new Float32Array(1 + channels.length * length);
  response[0] = channels.length;
  channels.forEach((source, c) => {
    let below250 = 0;
    let below4k = 0;
    let lowGain = 1;
    let highGain = 1;
    for (let i = 0; i < length; i++) {
      const x = source[i];
      below250 = x + (below250 - x) * low;
      below4k = x + (below4k - x) * high;
      response[1 + c * length + i] = below250 * lowGain + (below4k - below250) + (x - below4k) * highGain;
      lowGain *= lowDecay;
      highGain *= highDecay;
    }
  });
  return response;
}

/** Resamples at most two channels to a rate. `step` is the distance of the new samples, in samples of the file. */
function resampleChannels(
  impulse: StoredImpulse,
  step: number,
  rate: number,
  length: number,
): readonly Float32Array[] {
  const { channels, dsp, resampled } = impulse;
  const cached = resampled.find((reading) => reading.step === step && reading.channels[0].length >= length);
  if (cached) return cached.channels;
  const read = (samples: Float32Array) =>
    step === 1 ? samples : dsp.resample(samples, step * rate, rate, length, resampling);
  const entry = { step, channels: channels.slice(0, 2).map(read) };
  impulse.resampled = [entry, ...resampled].slice(0, 2);
  return entry.channels;
}
