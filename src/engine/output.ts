import { type ChannelMap, isIdentityMap } from './channel-map';
import { compileDspModule } from './dsp';
import { PreloadedScript } from './preloaded-script';
import captureUrl from './threads/capture-processor?worker&url';
import { mixerName } from './threads/mixer-messages';
import mixerUrl from './threads/mixer-processor?worker&url';

const processorScripts = [mixerUrl, captureUrl].map((url) => new PreloadedScript(url));

/** Preloads the scripts of the output and the DSP module, in case the server is gone later. */
export function preloadEngine(): void {
  const loading = [...processorScripts.map((script) => script.load()), compileDspModule()];
  // Errors are reported when a file is needed and loading it fails again.
  for (const file of loading) file.catch(() => undefined);
}

/**
 * The output latency to assume for Firefox on Linux, in seconds: the usual value. Reading it can deadlock the page,
 * since it waits for the sound server, and that may wait for the audio thread.
 */
const latencyInFirefoxOnLinux = 0.045;

/** From the smallest buffer to the largest. */
export const latencyHints: readonly string[] = ['interactive', 'balanced', 'playback'];

/** `setSinkId` exists only in Chromium. */
export interface SinkContext extends AudioContext {
  setSinkId?(id: string | { type: 'none' }): Promise<void>;
}

/** A stream to the audio device, with the mixer playing into it. */
export class Output {
  readonly context: AudioContext;
  readonly mixer: AudioWorkletNode;
  /** The device may have refused it, and runs at `context.sampleRate`. */
  readonly requestedRate: number;
  readonly latencyHint: string;
  readonly #isFirefoxOnLinux = /Linux.*Firefox/.test(navigator.userAgent);
  #route: AudioNode[] = [];

  private constructor(context: AudioContext, requestedRate: number, latencyHint: string) {
    this.context = context;
    this.requestedRate = requestedRate;
    this.latencyHint = latencyHint;
    this.mixer = new AudioWorkletNode(context, mixerName, { numberOfInputs: 0, outputChannelCount: [2] });
    this.mixer.onprocessorerror = (event) => console.error('[engine] processor error', event);
  }

  static async open(rate: number, latencyHint: string): Promise<Output> {
    const context = openContext(rate, latencyHint as AudioContextLatencyCategory);
    // iPhones only allow sound that is started during a tap, which is over once the scripts are loaded.
    context.resume().catch(() => undefined);
    try {
      await Promise.all(
        processorScripts.map(async (script) => context.audioWorklet.addModule(await script.load())),
      );
      return new Output(context, rate, latencyHint);
    } catch (error) {
      context.close().catch(() => undefined);
      throw error;
    }
  }

  runsAt(rate: number): boolean {
    return rate === this.requestedRate || rate === this.context.sampleRate;
  }

  /** The output latency in seconds: the buffer of the browser and that of the system. */
  get latency(): number {
    if (this.#isFirefoxOnLinux) return latencyInFirefoxOnLinux;
    const { baseLatency = 0, outputLatency = 0 } = this.context;
    return baseLatency + outputLatency;
  }

  /** Returns the position of the audio clock, in seconds, that was audible at a time in ms since the epoch. */
  audibleAt(time: number): number {
    const { contextTime = 0, performanceTime = 0 } = this.context.getOutputTimestamp();
    const elapsed = time - performance.timeOrigin - performanceTime;
    // The clock may have been halted since the last timestamp.
    return Math.min(this.context.currentTime, contextTime + elapsed / 1000);
  }

  /** Whether the system has interrupted it, for example for a call. It resumes by itself. */
  get isInterrupted(): boolean {
    return (this.context.state as string) === 'interrupted';
  }

  /** The total length of underruns in seconds. 0 in browsers that don't report it. */
  get underrunSeconds(): number {
    const { playbackStats } = this.context as AudioContext & { playbackStats?: { underrunDuration: number } };
    return playbackStats?.underrunDuration ?? 0;
  }

  /** Connects each side of the mix to its device channel. */
  route(map: ChannelMap): void {
    const { context, mixer } = this;
    const { destination } = context;
    for (const node of [mixer, ...this.#route]) node.disconnect();
    this.#route = [];
    const available = Math.max(2, destination.maxChannelCount);
    const channels = Math.min(available, Math.max(2, ...map.map((channel) => channel + 1)));
    setChannelCount(destination, channels);
    if (isIdentityMap(map)) {
      mixer.connect(destination);
      return;
    }
    const splitter = context.createChannelSplitter(2);
    const merger = context.createChannelMerger(channels);
    map.forEach((channel, side) => {
      if (channel >= 0 && channel < channels) splitter.connect(merger, side, channel);
    });
    mixer.connect(splitter);
    merger.connect(destination);
    this.#route = [splitter, merger];
  }

  /** Plays through a device, or the system's default for an empty name. Rejects when it is not there. */
  async setDevice(deviceId: string): Promise<void> {
    await (this.context as SinkContext).setSinkId?.(deviceId);
  }

  /** Keeps running without a device. */
  async detachDevice(): Promise<void> {
    await (this.context as SinkContext).setSinkId?.({ type: 'none' });
  }

  /**
   * Resumes the stream, also after an interruption. Browsers defer this until the first user gesture. The state is not
   * checked first, since Firefox reports "running" for a moment after `suspend`.
   */
  resume(): void {
    this.context.resume().catch(() => undefined);
  }

  /** Suspends the stream, which releases the device until `resume`. */
  suspend(): void {
    this.context.suspend().catch(() => undefined);
  }

  close(): void {
    this.context.close().catch(() => undefined);
  }
}

/** Opens a stream at a sample rate, or at the device's own if that is refused. */
function openContext(sampleRate: number, latencyHint: AudioContextLatencyCategory): AudioContext {
  try {
    return new AudioContext({ sampleRate, latencyHint });
  } catch {
    return new AudioContext({ latencyHint });
  }
}

/** Devices with one channel refuse two, and downmix by themselves. */
function setChannelCount(destination: AudioDestinationNode, channels: number): void {
  try {
    destination.channelCount = channels;
    destination.channelCountMode = 'explicit';
    destination.channelInterpretation = channels > 2 ? 'discrete' : 'speakers';
  } catch {}
}
