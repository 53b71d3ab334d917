import { UserError } from '../core/command';
import { Emitter } from '../core/emitter';
import type { FrameRange } from '../core/frame-range';
import { ignoreSilentSwitch } from './audio-session';
import { parseChannelMap } from './channel-map';
import type { AudioInput } from './input';
import { bestInputRate } from './input-latency';
import { type DeviceRequest, InputPort } from './input-port';
import type { MixGraph } from './mix/graph';
import { effectsOf, packGraph } from './mix/packed-graph';
import { frameOnPath, type PlayPath } from './mix/play-path';
import type { SourceMap } from './mix/sources';
import { MixStreamer } from './mix-streamer';
import { preloadEngine } from './output';
import { OutputPort } from './output-port';
import { Playhead, type TimedPosition } from './playhead';
import type { BlockTimes, CaptureReport } from './threads/capture-messages';
import type { MixerCommand, MixerReport } from './threads/mixer-messages';

export type EngineState = 'stopped' | 'playing';

export interface PlayRange {
  from?: number;
  /** The frame at which playback ends. Absent, null or with a loop: it doesn't. */
  to?: number | null;
  loop?: FrameRange | null;
  /** A range that playback jumps over. */
  skip?: FrameRange | null;
  /** Whether effects that estimate the noise get a pre-roll, which takes a moment. */
  withPreRoll?: boolean;
}

export interface InputRequest extends DeviceRequest {
  /** Whether nothing is played along with the input. */
  withoutPlayback?: boolean;
}

/** The times of the first frame of a block of input, in seconds. */
export interface InputTimes {
  /** The position of the audio clock that was audible when the frame arrived. */
  audible: number;
  /** The time from capture to arrival, as the system reports it. */
  latency: number;
}

/** Peaks, linear, as [left, right]. */
export interface MeterLevels {
  master: [number, number];
  tracks: Map<string, [number, number]>;
}

/** The last samples that were played, oldest first. */
export interface OutputTap {
  frame: number;
  rate: number;
  L: Float32Array;
  R: Float32Array;
}

export interface EngineEvents {
  state: [state: EngineState];
  meters: [levels: MeterLevels];
  ended: [frame: number];
  /** Playback jumps: after a seek, at the end of a loop or at a skipped range. */
  jump: [from: number, to: number];
  tap: [tap: OutputTap];
  'fx-readout': [values: Map<string, Float32Array>, frame: number];
  /** Source audio did not reach the mixer in time. `frame` is in the source, `at` on the timeline. */
  underrun: [dropout: { key: string; frame: number; at: number }];
  /** The output device had an underrun. */
  'output-underrun': [dropout: { seconds: number; at: number }];
  'engine-error': [message: string];
  /** A message for the user. */
  notice: [message: string];
  /** A recording begins. Its first frame was captured at this second of the audio clock. */
  'record-begin': [time: number];
  /** The recorded samples of each channel. Without times, the input runs by the audio clock. */
  'record-data': [channels: Float32Array[], times?: InputTimes];
  /** The recording has ended, and all of its data was emitted. */
  'record-end': [];
  'input-meter': [peaks: [number, number]];
  /** The input was closed from outside: its device went away, or the stream had to be replaced. */
  'input-ended': [];
}

/**
 * The engine for playback and recording. Opens the output and the input, controls the mixer on the audio thread, and
 * emits what it reports.
 */
export class AudioEngine extends Emitter<EngineEvents> {
  state: EngineState = 'stopped';
  meters: MeterLevels = { master: [0, 0], tracks: new Map() };

  readonly #playhead = new Playhead();
  readonly #output = new OutputPort({
    opened: (rate) => this.#initMixer(rate),
    closing: () => {
      this.#assertNotRecording();
      if (!this.input) return;
      this.closeInput();
      this.emit('input-ended');
    },
    receive: (report) => this.#receive(report),
    isBusy: () => this.playing || this.input !== null,
    deviceRefused: () => {
      this.emit('notice', 'The chosen output device is not available; playing through the system default.');
    },
    stalled: () => {
      if (!this.playing) return;
      this.stop();
      this.emit('notice', 'Nothing can be heard: this device has no sound output, or the browser blocks it.');
    },
    deviceLost: () => {
      if (this.playing) void this.#reportMissingOutput();
      // A file that is recorded on its own does not need the output.
      if (!this.#input.recording || (this.#input.reader && !this.playing)) return;
      this.emit('notice', 'The sound output has gone. The recording goes on, but a moment of it is missing.');
    },
  });
  readonly #input = new InputPort({
    receive: (report) => this.#receiveInput(report),
    lost: () => {
      this.#output.suspendSoon();
      this.emit('input-ended');
    },
  });
  readonly #streamer = new MixStreamer(this.#output);
  /** Counts plays and stops. A play that had to wait for the output ends if the count has changed. */
  #starts = 0;
  #tapUsers = 0;
  /** Whether the user was told that there is no output. */
  #hasReportedMissingOutput = false;

  constructor() {
    super();
    preloadEngine();
  }

  /** The sample rate of the output. */
  get rate(): number {
    return this.#output.rate;
  }

  get playing(): boolean {
    return this.state === 'playing';
  }

  get input(): AudioInput | null {
    return this.#input.input;
  }

  /** The sample rate of `record-data`. */
  get inputRate(): number {
    return this.#input.reader?.rate ?? this.rate;
  }

  /** Whether `record-data` has times. */
  get inputHasTimes(): boolean {
    return this.#input.reader !== null;
  }

  get loop(): FrameRange | null {
    return this.#playhead.path.loop;
  }

  /** The last known position of the mixer. */
  get lastPos(): TimedPosition {
    return this.#playhead.last;
  }

  /** The frame that is audible now. Extrapolated between reports, and so seldom an integer. */
  get position(): number {
    if (!this.#output.isOpen || !this.playing) return this.lastPos.frame;
    return Math.max(0, this.#playhead.at(this.#output.now - this.outputLatencyFrames / this.rate, this.rate));
  }

  /** The latency from the mix to the ear, in frames. */
  get outputLatencyFrames(): number {
    return this.#output.latencyFrames;
  }

  /** The part of that latency that effects add. */
  get mixLatencyFrames(): number {
    return this.#output.mixLatency;
  }

  /** Resumes the output after an interruption by the system, such as a call. */
  resumeOutput(): void {
    this.#output.resume();
  }

  /** Resolves when the latency of the output is stable. */
  whenOutputSettled(): Promise<void> {
    return this.#output.whenSettled();
  }

  /** The number of channels of the output device. Undefined until it is open. */
  get outputChannels(): number | undefined {
    return this.#output.channels;
  }

  /** Replaces the graph. Playback continues at the same frame. */
  setGraph(graph: MixGraph, sources: SourceMap): void {
    this.#streamer.setGraph(graph, sources, this.playing ? this.position : null);
    if (!this.playing && !this.input && graph.tracks.length > 0) this.#output.prepare(this.#graphRate);
  }

  /**
   * Starts playback, or restarts it from another position. A `stop` or `play` that follows before the output is open
   * replaces it.
   */
  async play({
    from = 0,
    to = null,
    loop = null,
    skip = null,
    withPreRoll = true,
  }: PlayRange = {}): Promise<void> {
    const path = { to: to && Math.round(to), loop: roundRange(loop), skip: roundRange(skip) };
    const firstFrame = frameOnPath(path, Math.max(0, Math.round(from)));
    const rate = this.#graphRate;
    if (!this.#input.recording) this.#output.closeIfLost();
    if (!this.#output.runsAt(rate)) this.#assertNotRecording();
    if (!this.playing && !this.input) this.#output.applyLatencyHint();
    const start = ++this.#starts;
    this.#output.ignoreUnderruns();
    this.#playhead.reset({ frame: firstFrame, time: this.#output.now });
    this.#playhead.path = path;
    this.#setState('playing');
    ignoreSilentSwitch();
    try {
      await this.#output.ensure(rate);
      if (this.#output.lacksEffects) await this.#loadEffects();
    } catch (error) {
      if (start === this.#starts) this.#setState('stopped');
      throw error;
    }
    if (start !== this.#starts) return;
    // A seek may have moved the playhead meanwhile.
    const { frame } = this.lastPos;
    const run = this.#playhead.reset({ frame, time: this.#output.now });
    this.#start(frame, { type: 'play', run, from: frame, withPreRoll, ...this.#playhead.path });
    void this.#reportMissingOutput();
  }

  /** Notifies the user once that there is no output. */
  async #reportMissingOutput(): Promise<void> {
    const lacksDevice = await this.#output.lacksDevice();
    if (lacksDevice && !this.#hasReportedMissingOutput)
      this.emit('notice', 'Nothing can be heard: this device has no sound output.');
    this.#hasReportedMissingOutput = lacksDevice;
  }

  /** Returns the frame where playback stopped. */
  stop(): number {
    this.#starts++;
    const frame = Math.round(this.position);
    this.#output.post({ type: 'stop', run: this.#playhead.reset({ frame, time: this.#output.now }) });
    this.#setState('stopped');
    return frame;
  }

  seek(frame: number, withPreRoll = true): void {
    const target = Math.max(0, Math.round(frame));
    const from = this.position;
    const run = this.#playhead.reset({ frame: target, time: this.#output.now });
    this.#start(target, { type: 'seek', run, frame: target, plays: this.playing, withPreRoll });
    if (this.playing) this.emit('jump', from, target);
  }

  /** Restarts playback at the playhead if effects need a pre-roll, which an earlier `seek` has skipped. */
  addPreRoll(): void {
    const effects = effectsOf(packGraph(this.#streamer.graph));
    if (this.playing && effects.some(({ enabled, preRoll }) => enabled && preRoll)) this.seek(this.position);
  }

  setLoop(loop: FrameRange | null): void {
    this.#changePath({ ...this.#playhead.path, loop: roundRange(loop) });
    this.#output.post({ type: 'loop', loop: roundRange(loop) });
  }

  setSkip(skip: FrameRange | null): void {
    this.#changePath({ ...this.#playhead.path, skip: roundRange(skip) });
    this.#output.post({ type: 'skip', skip: roundRange(skip) });
  }

  /** Moves the end of playback. If playback is past it, it ends at once. */
  setEnd(frame: number | null): void {
    const to = frame && Math.round(frame);
    this.#changePath({ ...this.#playhead.path, to });
    this.#output.post({ type: 'end', to });
  }

  /** Counts the users of the output tap, which runs while there are any. */
  tap(on: boolean): void {
    this.#tapUsers = Math.max(0, this.#tapUsers + (on ? 1 : -1));
    this.#output.post({ type: 'tap', on: this.#tapUsers > 0 });
  }

  /**
   * Opens a device, or the default one, and closes the previous one. `closeInput` cancels a pending call. An input that
   * is opened `withoutPlayback` may have another sample rate than the graph.
   */
  openInput({ withoutPlayback, ...request }: InputRequest = {}): Promise<AudioInput> {
    return this.#input.open(request, () => {
      if (!this.playing) this.#output.closeIfLost();
      const rate = this.#graphRate;
      return this.#output.ensure(withoutPlayback && !this.playing ? bestInputRate(rate) : rate);
    });
  }

  /** Starts or ends a recording. At its end, the remaining data is emitted, and then `record-end`. */
  setRecording(on: boolean): void {
    this.#input.record(on);
  }

  closeInput(): void {
    this.#input.close();
    this.#output.suspendSoon();
  }

  /** Plays through a device, or the system's default for none. */
  setSink(deviceId = ''): Promise<void> {
    return this.#output.setDevice(deviceId);
  }

  /** "interactive", "balanced" or "playback". Applies when playback next starts. */
  setLatencyHint(hint: string): void {
    this.#output.setLatencyHint(hint);
  }

  setOutputMap(map: unknown): void {
    this.#output.setMap(map);
  }

  /** Applies to the next input that is opened. */
  setInputMap(map: unknown): void {
    this.#input.map = parseChannelMap(map);
  }

  /** The sample rate of the graph. */
  get #graphRate(): number {
    return this.#streamer.graph.rate ?? this.rate;
  }

  /** Throws during a recording: a new output stream would close the input. */
  #assertNotRecording(): void {
    if (!this.#input.recording) return;
    throw new UserError('Recording goes on. Audio with another sample rate can be played when it has ended.');
  }

  /** Sends the current state to the mixer of a new output stream. */
  #initMixer(requestedRate: number): void {
    this.#streamer.resend();
    this.#output.post({ type: 'tap', on: this.#tapUsers > 0 });
    const { rate } = this;
    if (rate !== requestedRate) {
      const message = `This device plays at ${rate} Hz, not ${requestedRate} Hz: speed and pitch are wrong.`;
      this.emit('notice', `${message} To hear it right, choose Edit > Convert Sample Type.`);
    }
  }

  /** Retries to load the effects, which failed when the output was opened. */
  async #loadEffects(): Promise<void> {
    await this.#output.loadEffects();
    const hasEffects = effectsOf(packGraph(this.#streamer.graph)).some(({ enabled }) => enabled);
    if (!this.#output.lacksEffects || !hasEffects) return;
    const message = 'Effects could not be loaded, and playback goes without them. The next Play tries again.';
    this.emit('notice', message);
  }

  #setState(state: EngineState): void {
    if (state === this.state) return;
    this.state = state;
    if (!this.playing) this.#output.suspendSoon();
    this.emit('state', state);
  }

  #changePath(path: PlayPath): void {
    if (!this.playing) {
      this.#playhead.path = path;
      return;
    }
    this.#playhead.changePath(path, this.#output.now, this.rate);
    this.#stream();
  }

  /** Sends a command that starts playback at a frame, after the audio that it needs first. */
  #start(frame: number, command: MixerCommand): void {
    this.#streamer.sendInitialAudio(frame);
    this.#output.post(command);
    this.#stream(frame);
  }

  #stream(frame = this.position): void {
    this.#streamer.stream(frame, this.#playhead.path);
  }

  #announceJump(frame: number): void {
    const { loop, skip } = this.#playhead.path;
    const wrapped = loop && frame < loop.end && !(skip && frame === skip.end);
    if (wrapped) this.emit('jump', loop.end, loop.start);
    else if (skip) this.emit('jump', skip.start, skip.end);
  }

  #receive(report: MixerReport): void {
    if ('run' in report && (report.run !== this.#playhead.run || !this.playing)) return;
    switch (report.type) {
      case 'pos':
        this.#playhead.update(report, report.jumped);
        if (report.jumped) this.#announceJump(report.frame);
        break;
      case 'meters': {
        this.#playhead.update(report);
        const tracks = report.tracks.map(([id, left, right]): [string, [number, number]] => [
          id,
          [left, right],
        ]);
        this.meters = { master: report.master, tracks: new Map(tracks) };
        // These reports also trigger the streaming of source audio, since timers of hidden tabs may fire only once a
        // minute.
        this.#stream();
        const seconds = this.#output.newUnderrunSeconds();
        if (seconds > 0) this.emit('output-underrun', { seconds, at: this.position });
        this.emit('meters', this.meters);
        break;
      }
      case 'ended':
        this.#playhead.reset({ frame: report.frame, time: this.#output.now });
        this.#setState('stopped');
        this.emit('ended', report.frame);
        break;
      case 'readouts':
        this.emit('fx-readout', new Map(report.list), Math.max(0, report.frame - this.#output.mixLatency));
        break;
      case 'tap':
        this.emit('tap', { ...report, frame: Math.max(0, report.frame - this.#output.mixLatency) });
        break;
      case 'latency':
        this.#output.mixLatency = report.frames;
        break;
      case 'used':
        this.#streamer.reuse(report.channels);
        break;
      case 'underrun':
        this.#stream();
        this.emit('underrun', report);
        break;
      case 'error':
        console.error('[engine]', report.message);
        this.emit('engine-error', report.message);
    }
  }

  #clockTimes({ received, latency }: BlockTimes): InputTimes {
    return { audible: this.#output.audibleAt(received), latency: latency / 1000 };
  }

  #receiveInput(report: CaptureReport): void {
    if (report.type === 'data') {
      const { channels, times } = report;
      this.emit('record-data', channels, times && this.#clockTimes(times));
    } else if (report.type === 'begin') this.emit('record-begin', report.time);
    else if (report.type === 'end') this.emit('record-end');
    else if (report.type === 'meter') this.emit('input-meter', report.peak);
  }
}

function roundRange(range: FrameRange | null): FrameRange | null {
  return range && { start: Math.round(range.start), end: Math.round(range.end) };
}
