import { onceFor } from '../core/once-for';
import type { AudioInput } from './input';

/** How a browser takes in sound, as measured with a device that hears itself: browsers tell little of it. */
interface InputPath {
  /** An input that is unplugged for a moment goes on where it was, and is late from then on. */
  readonly keepsUntaken: boolean;
  /** Seconds from the device to the page, where the track does not tell them. */
  readonly seconds: number;
  /** More seconds, out and in together, where the stream runs at another rate than the device. */
  readonly conversion: number;
  /** What comes in through a stream of another rate than the device's wavers in speed, by up to 2 % on a busy machine. */
  readonly wavers: boolean;
}

const firefox: InputPath = { keepsUntaken: false, seconds: 0.022, conversion: 0.06, wavers: true };
const chromium: InputPath = { keepsUntaken: true, seconds: 0, conversion: 0.019, wavers: false };
const others: InputPath = { keepsUntaken: true, seconds: 0, conversion: 0, wavers: false };

function findInputPath(): InputPath {
  const { userAgent } = navigator;
  if (/Firefox/.test(userAgent)) return firefox;
  return /Chrome/.test(userAgent) ? chromium : others;
}

/** Whether an input can be given something in hand by unplugging it. */
export function keepsUntakenInput(): boolean {
  return findInputPath().keepsUntaken;
}

/** The rate at which a stream takes in sound best, if nothing else needs it at the wanted one. */
export function steadyInputRate(wanted: number): number {
  return findInputPath().wavers ? findDeviceRate() : wanted;
}

/** Seconds from what the device hears until it comes in. */
export const inputLatency = onceFor(({ stream, src: { context } }: AudioInput) => {
  const { seconds, conversion } = findInputPath();
  const { latency = seconds } = (stream.getAudioTracks()[0]?.getSettings() ?? {}) as { latency?: number };
  return latency + (conversion > 0 && context.sampleRate !== findDeviceRate(context) ? conversion : 0);
});

/** Only another stream to the same device tells: browsers run it at the device's own rate when they are asked for none. */
function findDeviceRate(context?: BaseAudioContext & { sinkId?: string }): number {
  const own = new AudioContext({ sinkId: context?.sinkId } as AudioContextOptions);
  own.close().catch(() => undefined);
  return own.sampleRate;
}
