import { type ChannelMap, readChannelMap } from './channel-map';
import { compileDspModule } from './dsp';
import { lacksOutput } from './missing-output';
import { latencyHints, Output } from './output';
import type { MixerCommand, MixerReport } from './threads/mixer-messages';

/** The device is let go when nothing has played or been recorded for so long; it is back within milliseconds. */
const restAfterMs = 5000;
/** Seconds by which a device is late at most once it is awake, and how long to wait for that. */
const longestLatency = 0.5;
const longestWakingMs = 3000;
/** How often the device is asked whether sound was missing. */
const checkMs = 1000;
/** What the slowest device takes to begin. */
const mostStartMs = 5000;

export interface OutputListener {
  /** Another stream is open, whose mixer knows nothing yet. */
  opened(requestedRate: number): void;
  /** The stream is going to close, and what is recorded through it. An error keeps it open. */
  closing(): void;
  receive(report: MixerReport): void;
  /** Whether something plays or is recorded. */
  isBusy(): boolean;
  /** The chosen device could not be taken. */
  refused(): void;
  /** Though something plays or is recorded, no time passes: there is no device, it has gone, or the browser blocks it. */
  stands(): void;
  /** The device has gone, and the stream goes on through another one, or into nothing. */
  outlived(): void;
}

/** Holds the one output that can be open: its device and channels, the audio clock, and how late sound is heard. */
export class OutputPort {
  /** Frames a second that it runs at. */
  rate = 48000;
  /** By how many frames effects delay the mix. */
  mixLatency = 0;
  /** The DSP module could not be loaded, and the mixer plays without effects. */
  lacksEffects = false;
  #output: Output | null = null;
  #opening: Promise<void> | null = null;
  #restTimer: ReturnType<typeof setTimeout> | undefined;
  #clockTimer: ReturnType<typeof setTimeout> | undefined;
  /**
   * Its device has gone, or there was none. Browsers play through no other then, so the next Play opens a new stream. WebKit
   * on Linux even hangs when the old one is touched before there is another device.
   */
  #isSpent = false;
  /** The stream has a device, as far as the browser tells. To ask again could disturb what plays. */
  #hasDevice = false;
  #latencyHint = 'interactive';
  #deviceId = '';
  #map: ChannelMap = [0, 1];
  /** Seconds of sound that the device had missed when it was last asked, and when that was. */
  #lost: number | null = null;
  #checked = 0;
  readonly #listener: OutputListener;

  constructor(listener: OutputListener) {
    this.#listener = listener;
  }

  get isOpen(): boolean {
    return this.#output !== null;
  }

  /** The audio clock, in seconds. */
  get now(): number {
    return this.#output?.context.currentTime ?? 0;
  }

  /** Frames between a sample entering the mix and being heard. */
  get latencyFrames(): number {
    return Math.round((this.#output?.latency ?? 0) * this.rate) + this.mixLatency;
  }

  wake(): void {
    this.#output?.wake();
  }

  /** Resolves when a device that has just been woken has played what it had gathered until then, if it ever does. */
  async whenAwake(): Promise<void> {
    const end = performance.now() + longestWakingMs;
    while ((this.#output?.latency ?? 0) > longestLatency && performance.now() < end) {
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
  }

  /** How many channels the device has; undefined until it is open. */
  get channels(): number | undefined {
    return this.#output?.context.destination.maxChannelCount;
  }

  runsAt(rate: number): boolean {
    return this.#output?.runsAt(rate) ?? false;
  }

  /** Has the next one who needs a stream get a new one. Nothing may run through a spent one that is to go on. */
  leaveSpent(): void {
    if (this.#isSpent) this.#close();
  }

  /** The stream at this rate, awake. It is opened when there is none. */
  async ensure(rate: number): Promise<AudioContext> {
    while (this.#opening) await this.#opening.catch(() => undefined);
    if (!this.runsAt(rate)) {
      this.#opening = this.#open(rate).finally(() => {
        this.#opening = null;
      });
      await this.#opening;
    }
    const output = this.#output!;
    output.wake();
    this.#watchClock(output);
    return output.context;
  }

  /**
   * Opens the stream before it is needed, so that the first Play need not wait for it. Until the user has touched the
   * page, as after a file was dropped on it, browsers keep it silent: it is woken by the first Play.
   */
  prepare(rate: number): void {
    if (this.#opening || this.#isSpent || this.runsAt(rate)) return;
    this.ensure(rate).then(
      () => this.restSoon(),
      () => undefined, // Play tries again, and says what is wrong.
    );
  }

  restSoon(): void {
    clearTimeout(this.#restTimer);
    this.#restTimer = setTimeout(() => {
      if (!this.#listener.isBusy() && !this.#isSpent) this.#output?.rest();
    }, restAfterMs);
  }

  post(command: MixerCommand, transfer: Transferable[] = []): void {
    this.#output?.mixer.port.postMessage(command, transfer);
  }

  /** Whether the browser plays into nothing, and tells. */
  async isSilent(): Promise<boolean> {
    if (this.#hasDevice) return false;
    const output = this.#output;
    const isSilent = await lacksOutput().catch(() => false);
    if (output !== this.#output) return isSilent;
    this.#hasDevice = !isSilent;
    if (isSilent) this.#isSpent = true;
    return isSilent;
  }

  /** Plays through a device, or the system's default for none. */
  async setDevice(deviceId: string): Promise<void> {
    this.#deviceId = deviceId;
    try {
      await this.#output?.setDevice(deviceId);
    } catch (error) {
      console.error('[engine] output device', error);
      this.#listener.refused();
    }
  }

  /** Holds for the next stream that is opened. */
  setLatencyHint(hint: string): void {
    this.#latencyHint = latencyHints.includes(hint) ? hint : 'interactive';
  }

  /** Closes a stream that was opened for another latency than is wanted now. */
  takeUpLatencyHint(): void {
    if (this.#output?.latencyHint !== this.#latencyHint) this.#close();
  }

  setMap(map: unknown): void {
    this.#map = readChannelMap(map);
    this.#output?.route(this.#map);
  }

  /** Tries again what failed when the stream was opened. */
  async loadEffects(): Promise<void> {
    const module = await compileDspModule().catch(() => null);
    if (!module) return;
    this.post({ type: 'init', module });
    this.lacksEffects = false;
  }

  /** From now on, only sound that goes missing later counts. */
  forgetMissed(): void {
    this.#lost = null;
    this.#checked = 0;
  }

  /** Seconds of sound that the device had to do without since it was last asked, as far as the browser knows. */
  missedSeconds(): number {
    const now = performance.now();
    if (now - this.#checked < checkMs) return 0;
    this.#checked = now;
    const lost = this.#output?.lostSeconds ?? 0;
    const missed = lost - (this.#lost ?? lost);
    this.#lost = lost;
    return missed;
  }

  /** Chromium halts a stream whose device has gone, and what is being recorded through it. Without one it goes on. */
  async #outliveDevice(output: Output): Promise<void> {
    this.#isSpent = true;
    this.#hasDevice = false;
    await output.leaveDevice().catch(() => undefined);
    // There may be another one.
    await output.setDevice('').catch(() => undefined);
    output.wake();
    if (output === this.#output) this.#listener.outlived();
  }

  /** Hardly a browser says that a device has gone. */
  #watchClock(output: Output): void {
    clearTimeout(this.#clockTimer);
    const before = output.context.currentTime;
    this.#clockTimer = setTimeout(() => {
      if (output !== this.#output || !this.#listener.isBusy()) return;
      if (output.context.currentTime > before || output.isInterrupted) {
        this.#watchClock(output);
        return;
      }
      this.#isSpent = true;
      this.#listener.stands();
    }, mostStartMs);
  }

  async #open(rate: number): Promise<void> {
    this.#close();
    const [output, module] = await Promise.all([
      Output.open(rate, this.#latencyHint),
      compileDspModule().catch(() => null),
    ]);
    this.#output = output;
    this.#isSpent = false;
    this.#hasDevice = false;
    output.context.addEventListener('error', () => void this.#outliveDevice(output));
    this.rate = output.context.sampleRate;
    output.mixer.port.onmessage = ({ data }: MessageEvent<MixerReport>) => this.#listener.receive(data);
    output.route(this.#map);
    if (this.#deviceId) void this.setDevice(this.#deviceId);
    this.post({ type: 'init', module });
    this.lacksEffects = module === null;
    this.mixLatency = 0;
    this.#lost = null;
    this.#listener.opened(rate);
  }

  #close(): void {
    if (!this.#output) return;
    this.#listener.closing();
    this.#output.close();
    this.#output = null;
  }
}
