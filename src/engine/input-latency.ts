import { onceFor } from '../core/once-for';
import type { AudioInput } from './input';

/** The characteristics of a browser's input, as measured in a loopback, since browsers report few of them. */
interface InputPath {
  /** Whether a disconnected input is buffered, and stays delayed by as much afterwards. */
  readonly keepsUntaken: boolean;
  /** The input latency in seconds, for tracks that don't report it. */
  readonly seconds: number;
  /** The additional round-trip latency in seconds if the sample rates of stream and device differ. */
  readonly conversion: number;
  /** Whether the speed of the input fluctuates if the sample rates differ: by up to 2 % on a busy machine. */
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

/** Whether disconnecting an input for a moment creates a jitter buffer. */
export function keepsUntakenInput(): boolean {
  return findInputPath().keepsUntaken;
}

/** The best sample rate for a stream that only records. `wanted` is that of the graph. */
export function steadyInputRate(wanted: number): number {
  return findInputPath().wavers ? findDeviceRate() : wanted;
}

/** The latency of an input, in seconds. */
export const inputLatency = onceFor(({ stream, src: { context } }: AudioInput) => {
  const { seconds, conversion } = findInputPath();
  const { latency = seconds } = (stream.getAudioTracks()[0]?.getSettings() ?? {}) as { latency?: number };
  return latency + (conversion > 0 && context.sampleRate !== findDeviceRate(context) ? conversion : 0);
});

/** Finds the sample rate of the device by opening another stream to it, which runs at that rate by default. */
function findDeviceRate(context?: BaseAudioContext & { sinkId?: string }): number {
  const own = new AudioContext({ sinkId: context?.sinkId } as AudioContextOptions);
  own.close().catch(() => undefined);
  return own.sampleRate;
}
