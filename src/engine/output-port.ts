import { type ChannelMap, parseChannelMap } from './channel-map';
import { compileDspModule } from './dsp';
import { lacksOutput } from './missing-output';
import { latencyHints, Output } from './output';
import type { MixerCommand, MixerReport } from './threads/mixer-messages';

/** The idle time after which the device is released. Resuming takes milliseconds. */
const suspendAfterMs = 5000;
/** The highest latency of a device that is fully awake, in seconds, and how long to wait for that. */
const maxLatency = 0.5;
const maxSettlingMs = 3000;
/** The interval between checks for underruns. */
const checkMs = 1000;
/** The longest time that a device takes to start. */
const maxStartMs = 5000;

export interface OutputListener {
  /** A new stream is open. Its mixer needs the current state. */
  opened(requestedRate: number): void;
  /** The stream is about to close, and with it the input. An error keeps it open. */
  closing(): void;
  receive(report: MixerReport): void;
  /** Whether something plays or is recorded. */
  isBusy(): boolean;
  /** The chosen device is not available. */
  deviceRefused(): void;
  /**
   * The audio clock has stopped during playback or recording: there is no device, it has gone, or the browser blocks
   * it.
   */
  stalled(): void;
  /** The device has gone, and the stream continues with another one, or without any. */
  deviceLost(): void;
}

/** Manages the output stream: its device and channels, the audio clock, and latency. */
export class OutputPort {
  /** The sample rate. */
  rate = 48000;
  /** The latency that effects add to the mix, in frames. */
  mixLatency = 0;
  /** Whether the DSP module could not be loaded, so that the mixer plays without effects. */
  lacksEffects = false;
  #output: Output | null = null;
  #opening: Promise<void> | null = null;
  #suspendTimer: ReturnType<typeof setTimeout> | undefined;
  #clockTimer: ReturnType<typeof setTimeout> | undefined;
  /**
   * Whether the stream has lost its device, or never had one. Browsers do not switch to another one then, so the next
   * Play opens a new stream. WebKit on Linux even hangs if the old stream is used before there is another device.
   */
  #hasLostDevice = false;
  /** Whether the stream is known to have a device. Another check could disturb playback. */
  #hasDevice = false;
  #latencyHint = 'interactive';
  #deviceId = '';
  #map: ChannelMap = [0, 1];
  /** The total length of underruns at the last check, in seconds, and the time of that check. */
  #underrunSeconds: number | null = null;
  #underrunsCheckedAt = 0;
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

  /** Returns the position of the audio clock, in seconds, that was audible at a time in ms since the epoch. */
  audibleAt(time: number): number {
    return this.#output?.audibleAt(time) ?? 0;
  }

  /** The latency from the mix to the ear, in frames. */
  get latencyFrames(): number {
    return Math.round((this.#output?.latency ?? 0) * this.rate) + this.mixLatency;
  }

  resume(): void {
    this.#output?.resume();
  }

  /** Resolves when a resumed device has played its backlog and its latency is normal, or after a timeout. */
  async whenSettled(): Promise<void> {
    const end = performance.now() + maxSettlingMs;
    while ((this.#output?.latency ?? 0) > maxLatency && performance.now() < end) {
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
  }

  /** The number of channels of the device. Undefined until it is open. */
  get channels(): number | undefined {
    return this.#output?.context.destination.maxChannelCount;
  }

  runsAt(rate: number): boolean {
    return this.#output?.runsAt(rate) ?? false;
  }

  /**
   * Closes a stream that has lost its device, so that the next use opens a new one. This ends whatever still runs
   * through it.
   */
  closeIfLost(): void {
    if (this.#hasLostDevice) this.#close();
  }

  /** Returns a running stream at this sample rate. Opens one if needed. */
  async ensure(rate: number): Promise<AudioContext> {
    while (this.#opening) await this.#opening.catch(() => undefined);
    if (!this.runsAt(rate)) {
      this.#opening = this.#open(rate).finally(() => {
        this.#opening = null;
      });
      await this.#opening;
    }
    const output = this.#output!;
    output.resume();
    this.#watchClock(output);
    return output.context;
  }

  /**
   * Opens the stream in advance, so that the first Play starts faster. Before the first user gesture, for example after
   * a file was dropped on the page, browsers keep it suspended. The first Play resumes it.
   */
  prepare(rate: number): void {
    if (this.#opening || this.#hasLostDevice || this.runsAt(rate)) return;
    this.ensure(rate).then(
      () => this.suspendSoon(),
      () => undefined, // The next Play tries again and reports errors.
    );
  }

  suspendSoon(): void {
    clearTimeout(this.#suspendTimer);
    this.#suspendTimer = setTimeout(() => {
      if (!this.#listener.isBusy() && !this.#hasLostDevice) this.#output?.suspend();
    }, suspendAfterMs);
  }

  post(command: MixerCommand, transfer: Transferable[] = []): void {
    this.#output?.mixer.port.postMessage(command, transfer);
  }

  /** Whether the browser reports that there is no output device. */
  async lacksDevice(): Promise<boolean> {
    if (this.#hasDevice) return false;
    const output = this.#output;
    const isSilent = await lacksOutput().catch(() => false);
    if (output !== this.#output) return isSilent;
    this.#hasDevice = !isSilent;
    if (isSilent) this.#hasLostDevice = true;
    return isSilent;
  }

  /** Plays through a device, or the system's default for none. */
  async setDevice(deviceId: string): Promise<void> {
    this.#deviceId = deviceId;
    try {
      await this.#output?.setDevice(deviceId);
    } catch (error) {
      console.error('[engine] output device', error);
      this.#listener.deviceRefused();
    }
  }

  /** Applies to the next stream that is opened. */
  setLatencyHint(hint: string): void {
    this.#latencyHint = latencyHints.includes(hint) ? hint : 'interactive';
  }

  /** Closes the stream if it was opened with another latency hint. */
  applyLatencyHint(): void {
    if (this.#output?.latencyHint !== this.#latencyHint) this.#close();
  }

  setMap(map: unknown): void {
    this.#map = parseChannelMap(map);
    this.#output?.route(this.#map);
  }

  /** Retries to load the effects, which failed when the stream was opened. */
  async loadEffects(): Promise<void> {
    const module = await compileDspModule().catch(() => null);
    if (!module) return;
    this.post({ type: 'init', module });
    this.lacksEffects = false;
  }

  /** Ignores all underruns until now. */
  ignoreUnderruns(): void {
    this.#underrunSeconds = null;
    this.#underrunsCheckedAt = 0;
  }

  /** The length of underruns since the last check, in seconds, as far as the browser reports them. */
  newUnderrunSeconds(): number {
    const now = performance.now();
    if (now - this.#underrunsCheckedAt < checkMs) return 0;
    this.#underrunsCheckedAt = now;
    const lost = this.#output?.underrunSeconds ?? 0;
    const missed = lost - (this.#underrunSeconds ?? lost);
    this.#underrunSeconds = lost;
    return missed;
  }

  /**
   * Chromium halts a stream whose device has gone, and the recording through it. Without a device, the stream
   * continues.
   */
  async #continueWithoutDevice(output: Output): Promise<void> {
    this.#hasLostDevice = true;
    this.#hasDevice = false;
    await output.detachDevice().catch(() => undefined);
    // Switches to another device, if there is one.
    await output.setDevice('').catch(() => undefined);
    output.resume();
    if (output === this.#output) this.#listener.deviceLost();
  }

  /** Detects a lost device by the audio clock, since most browsers don't report it. */
  #watchClock(output: Output): void {
    clearTimeout(this.#clockTimer);
    const before = output.context.currentTime;
    this.#clockTimer = setTimeout(() => {
      if (output !== this.#output || !this.#listener.isBusy()) return;
      if (output.context.currentTime > before || output.isInterrupted) {
        this.#watchClock(output);
        return;
      }
      this.#hasLostDevice = true;
      this.#listener.stalled();
    }, maxStartMs);
  }

  async #open(rate: number): Promise<void> {
    this.#close();
    const [output, module] = await Promise.all([
      Output.open(rate, this.#latencyHint),
      compileDspModule().catch(() => null),
    ]);
    this.#output = output;
    this.#hasLostDevice = false;
    this.#hasDevice = false;
    output.context.addEventListener('error', () => void this.#continueWithoutDevice(output));
    this.rate = output.context.sampleRate;
    output.mixer.port.onmessage = ({ data }: MessageEvent<MixerReport>) => this.#listener.receive(data);
    output.route(this.#map);
    if (this.#deviceId) void this.setDevice(this.#deviceId);
    this.post({ type: 'init', module });
    this.lacksEffects = module === null;
    this.mixLatency = 0;
    this.#underrunSeconds = null;
    this.#listener.opened(rate);
  }

  #close(): void {
    if (!this.#output) return;
    this.#listener.closing();
    this.#output.close();
    this.#output = null;
  }
}
