/*
 * Turns text into audio channels at a requested sample rate. A request goes through the SDK, the
 * address it yields is downloaded, and the decoded audio is resampled; speed and volume are
 * applied afterwards. One module-level cache entry holds both the unadjusted speech and the
 * finished result, so changing only speed or volume needs no new request. Failures of the service
 * and the download become user errors, while an abort is passed on as it is.
 */
import { SampleChannel } from '../../audio/samples';
import type { App } from '../../core/app';
import { UserError } from '../../core/command';
import { runProcess } from '../../effects/apply/run-process';
import { stretchPitch } from '../../effects/catalogue/stretch-pitch';
import { loadDsp } from '../../engine/dsp';
import type { OmbrixSdk } from '../../host/sdk';
import type { Generated } from './generate';
import { speechOptions } from './speech-voices';

export interface SpeechSettings {
  readonly text: string;
  readonly language: string;
  readonly voice: string;
  readonly neural: boolean;
  /** Percent. */
  readonly speed: number;
  /**
   * Percent, where 100 leaves the level alone. Negative values count as 0.
   */
  readonly volume: number;
}

/** The last speech is cached, so that a preview and its result need only one request. */
let cache: { rawKey: string; raw: Float32Array<ArrayBuffer>[]; key: string; result: Generated } | null = null;

/** Generates speech at a sample rate. */
export async function synthesizeSpeech(
  app: App,
  sdk: OmbrixSdk,
  settings: SpeechSettings,
  rate: number,
  signal: AbortSignal,
): Promise<Generated> {
  const { text, voice, language, neural, speed, volume } = settings;
  // The rate belongs to the key because the raw channels are already resampled to it.
  const rawKey = JSON.stringify([text.trim(), voice, language, neural, rate]);
  const key = JSON.stringify([rawKey, speed, volume]);
  if (cache?.key === key) return cache.result;
  const raw = cache?.rawKey === rawKey ? cache.raw : await requestSpeech(app, sdk, settings, rate, signal);
  const channels = await adjustSpeech(raw, rate, settings, signal);
  // Replaced only once both steps have succeeded, so a failed or aborted run keeps the previous
  // entry.
  cache = { rawKey, raw, key, result: { channels, rate } };
  return cache.result;
}

async function requestSpeech(
  { files }: App,
  sdk: OmbrixSdk,
  { text, voice, language, neural }: SpeechSettings,
  rate: number,
  signal: AbortSignal,
): Promise<Float32Array<ArrayBuffer>[]> {
  let speech: unknown;
  try {
    speech = await sdk.ai!.txt2speech!(text.trim(), speechOptions(voice, language, neural));
  } catch (error) {
    throw new UserError(`Speech could not be generated: ${errorText(error)}`);
  }
  // The request above takes no signal, so an abort during it only takes effect here, before the
  // download.
  signal.throwIfAborted();
  const file = await fetchSpeech(speech, signal);
  const { channels, sampleRate } = await files!.decodeAudioFile(await file.arrayBuffer(), 'speech.mp3');
  const dsp = await loadDsp();
  return channels.map((channel) =>
    sampleRate === rate ? Float32Array.from(channel) : dsp.resample(channel, sampleRate, rate),
  );
}

async function fetchSpeech(speech: unknown, signal: AbortSignal): Promise<Response> {
  const { src, currentSrc } = (speech ?? {}) as { src?: string; currentSrc?: string };
  // Accepts an object with an address, such as an audio element, or a plain string.
  const address = src || currentSrc || (typeof speech === 'string' ? speech : '');
  if (!address) throw new UserError('The speech service returned no audio.');
  try {
    const response = await fetch(address, { signal });
    // A response with an error status falls through to the same message as a network failure.
    if (response.ok) return response;
  } catch (error) {
    // Rethrows after an abort, so that cancelling is not reported as a connection problem.
    if (signal.aborted) throw error;
  }
  throw new UserError('The generated speech could not be downloaded. Check your connection and try again.');
}

/**
 * Changes speed and volume. Below half a percent, the change of speed is inaudible, and time-stretching would only cost
 * quality.
 */
async function adjustSpeech(
  raw: Float32Array<ArrayBuffer>[],
  rate: number,
  { speed, volume }: SpeechSettings,
  signal: AbortSignal,
): Promise<Float32Array<ArrayBuffer>[]> {
  let channels = raw;
  if (Math.abs(speed - 100) > 0.5) {
    const whole = raw.map((channel) => SampleChannel.fromSamples(channel));
    // The stretch is a length in percent, the inverse of speed: speed 200 gives 50, speed 80 gives
    // 125.
    const stretched = await runProcess(stretchPitch, whole, rate, {
      values: { algorithm: 1, stretch: 10000 / speed },
      signal,
    });
    channels = stretched.channels.map((channel) => channel.toArray(0, channel.length));
  }
  const gain = Math.max(0, volume) / 100;
  // With neither change, these are the very arrays of the cached raw speech, so the samples must
  // not be modified in place.
  return gain === 1 ? channels : channels.map((channel) => channel.map((sample) => sample * gain));
}

/** Returns the message of an error, which services report in different forms. */
export function errorText(error: unknown): string {
  if (typeof error === 'string' && error) return error;
  const {
    message,
    error: inner,
    code,
  } = (error ?? {}) as { message?: string; error?: unknown; code?: unknown };
  // The outer message wins over the nested one, and a code is the last resort: `{ code: 429 }`
  // gives "Error 429".
  const innerText = typeof inner === 'string' ? inner : (inner as { message?: string } | undefined)?.message;
  return message || innerText || (code ? `Error ${code}` : 'Unknown error.');
}
