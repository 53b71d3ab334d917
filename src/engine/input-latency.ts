import { memoize } from '../core/memoize';
import type { AudioInput } from './input';

/** The characteristics of a browser's input, as measured in a loopback, since browsers report few of them. */
interface InputTraits {
  /** Whether a disconnected input is buffered, and stays delayed by as much afterwards. */
  readonly buffersDisconnected: boolean;
  /** The input latency in seconds, for tracks that don't report it. */
  readonly defaultLatency: number;
  /** The additional round-trip latency in seconds if the sample rates of stream and device differ. */
  readonly conversionLatency: number;
  /** Whether the speed of the input fluctuates if the sample rates differ: by up to 2 % on a busy machine. */
  readonly hasUnstableSpeed: boolean;
}

const firefox: InputTraits = {
  buffersDisconnected: false,
  defaultLatency: 0.022,
  conversionLatency: 0.06,
  hasUnstableSpeed: true,
};
const chromium: InputTraits = {
  buffersDisconnected: true,
  defaultLatency: 0,
  conversionLatency: 0.019,
  hasUnstableSpeed: false,
};
const others: InputTraits = {
  buffersDisconnected: true,
  defaultLatency: 0,
  conversionLatency: 0,
  hasUnstableSpeed: false,
};

function findInputTraits(): InputTraits {
  const { userAgent } = navigator;
  if (/Firefox/.test(userAgent)) return firefox;
  return /Chrome/.test(userAgent) ? chromium : others;
}

/** Whether disconnecting an input for a moment creates a jitter buffer. */
export function buffersDisconnectedInput(): boolean {
  return findInputTraits().buffersDisconnected;
}

/** The best sample rate for a stream that only records. */
export function bestInputRate(graphRate: number): number {
  return findInputTraits().hasUnstableSpeed ? findDeviceRate() : graphRate;
}

/** The latency of an input, in seconds. */
export const inputLatency = memoize(({ stream, src: { context } }: AudioInput) => {
  const { defaultLatency, conversionLatency } = findInputTraits();
  const { latency = defaultLatency } = (stream.getAudioTracks()[0]?.getSettings() ?? {}) as {
    latency?: number;
  };
  return (
    latency +
    (conversionLatency > 0 && context.sampleRate !== findDeviceRate(context) ? conversionLatency : 0)
  );
});

/** Finds the sample rate of the device by opening another stream to it, which runs at that rate by default. */
function findDeviceRate(context?: BaseAudioContext & { sinkId?: string }): number {
  const probe = new AudioContext({ sinkId: context?.sinkId } as AudioContextOptions);
  probe.close().catch(() => undefined);
  return probe.sampleRate;
}
