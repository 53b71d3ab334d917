import { memoize } from '../core/memoize';
import type { AudioInput } from './input';

/** The characteristics of a browser's input, as measured in a loopback, since browsers report few of them. */
interface InputTraits {
  /** Whether a disconnected input is buffered, and stays delayed by as much afterwards. */
  readonly buffersDisconnected: boolean;
  /** The input latency in seconds, for tracks that don't report it. */
  readonly seconds: number;
  /** The additional round-trip latency in seconds if the sample rates of stream and device differ. */
  readonly conversion: number;
  /** Whether the speed of the input fluctuates if the sample rates differ: by up to 2 % on a busy machine. */
  readonly fluctuates: boolean;
}

const firefox: InputTraits = {
  buffersDisconnected: false,
  seconds: 0.022,
  conversion: 0.06,
  fluctuates: true,
};
const chromium: InputTraits = { buffersDisconnected: true, seconds: 0, conversion: 0.019, fluctuates: false };
const others: InputTraits = { buffersDisconnected: true, seconds: 0, conversion: 0, fluctuates: false };

function findInputTraits(): InputTraits {
  const { userAgent } = navigator;
  if (/Firefox/.test(userAgent)) return firefox;
  return /Chrome/.test(userAgent) ? chromium : others;
}

/** Whether disconnecting an input for a moment creates a jitter buffer. */
export function buffersDisconnectedInput(): boolean {
  return findInputTraits().buffersDisconnected;
}

/** The best sample rate for a stream that only records. `wanted` is that of the graph. */
export function bestInputRate(wanted: number): number {
  return findInputTraits().fluctuates ? findDeviceRate() : wanted;
}

/** The latency of an input, in seconds. */
export const inputLatency = memoize(({ stream, src: { context } }: AudioInput) => {
  const { seconds, conversion } = findInputTraits();
  const { latency = seconds } = (stream.getAudioTracks()[0]?.getSettings() ?? {}) as { latency?: number };
  return latency + (conversion > 0 && context.sampleRate !== findDeviceRate(context) ? conversion : 0);
});

/** Finds the sample rate of the device by opening another stream to it, which runs at that rate by default. */
function findDeviceRate(context?: BaseAudioContext & { sinkId?: string }): number {
  const own = new AudioContext({ sinkId: context?.sinkId } as AudioContextOptions);
  own.close().catch(() => undefined);
  return own.sampleRate;
}
