import { type ChannelMap, isStraight } from './channel-map';
import { compileDspModule } from './dsp';
import { KeptScript } from './kept-script';
import captureUrl from './threads/capture-processor?worker&url';
import { mixerName } from './threads/mixer-messages';
import mixerUrl from './threads/mixer-processor?worker&url';

const processors = [mixerUrl, captureUrl].map((url) => new KeptScript(url));

/** Loads all that the output and the DSP module need, for the time when the server is gone. */
export function keepEngineAtHand(): void {
  const loading = [...processors.map((script) => script.load()), compileDspModule()];
  // Whoever needs one of them tries again, and says what is wrong.
  for (const file of loading) file.catch(() => undefined);
}

/**
 * Firefox on Linux waits for the sound server when it is asked for its latency, and the server may wait for the audio
 * thread: now and then the page then stands still for good. This is what it answers where it does, in seconds.
 */
const latencyInFirefoxOnLinux = 0.045;

/** From the smallest buffer to the largest. */
export const latencyHints: readonly string[] = ['interactive', 'balanced', 'playback'];

/** `setSinkId` is Chromium's alone. */
export interface SinkContext extends AudioContext {
  setSinkId?(id: string | { type: 'none' }): Promise<void>;
}

/** A stream to the audio device, with the mixer playing into it. */
export class Output {
  readonly context: AudioContext;
  readonly mixer: AudioWorkletNode;
  /** What was asked for; the device may have refused it and runs at `context.sampleRate`. */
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
    // On iPhones, only what is started within a tap may sound, and that is over when the scripts are there.
    context.resume().catch(() => undefined);
    try {
      await Promise.all(
        processors.map(async (script) => context.audioWorklet.addModule(await script.load())),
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

  /** Seconds until the device plays what is mixed now: through the browser's own buffer, and then the system's. */
  get latency(): number {
    if (this.#isFirefoxOnLinux) return latencyInFirefoxOnLinux;
    const { baseLatency = 0, outputLatency = 0 } = this.context;
    return baseLatency + outputLatency;
  }

  /** By a call, for example, after which it goes on. */
  get isInterrupted(): boolean {
    return (this.context.state as string) === 'interrupted';
  }

  /** Seconds of sound that the device had to do without; 0 in browsers that do not tell. */
  get lostSeconds(): number {
    const { playbackStats } = this.context as AudioContext & { playbackStats?: { underrunDuration: number } };
    return playbackStats?.underrunDuration ?? 0;
  }

  /** Sends each side of the mix to its device channel. */
  route(map: ChannelMap): void {
    const { context, mixer } = this;
    const { destination } = context;
    for (const node of [mixer, ...this.#route]) node.disconnect();
    this.#route = [];
    const available = Math.max(2, destination.maxChannelCount);
    const channels = Math.min(available, Math.max(2, ...map.map((channel) => channel + 1)));
    openChannels(destination, channels);
    if (isStraight(map)) {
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

  /** Runs on into nothing. */
  async leaveDevice(): Promise<void> {
    await (this.context as SinkContext).setSinkId?.({ type: 'none' });
  }

  /**
   * Runs the stream, also after a call or a sleep has interrupted it. Until the user has touched the page, the
   * browser puts that off. Firefox says for a moment after `rest` that it still runs, so it is not asked.
   */
  wake(): void {
    this.context.resume().catch(() => undefined);
  }

  /** Lets go of the device until `wake`. */
  rest(): void {
    this.context.suspend().catch(() => undefined);
  }

  close(): void {
    this.context.close().catch(() => undefined);
  }
}

/** A stream at the rate, or at the device's own when it is refused. */
function openContext(sampleRate: number, latencyHint: AudioContextLatencyCategory): AudioContext {
  try {
    return new AudioContext({ sampleRate, latencyHint });
  } catch {
    return new AudioContext({ latencyHint });
  }
}

/** A device with a single channel refuses two, and then mixes them down by itself. */
function openChannels(destination: AudioDestinationNode, channels: number): void {
  try {
    destination.channelCount = channels;
    destination.channelCountMode = 'explicit';
    destination.channelInterpretation = channels > 2 ? 'discrete' : 'speakers';
  } catch {}
}
