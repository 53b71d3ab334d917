import { UserError } from '../core/command';
import { Emitter } from '../core/emitter';
import { type ChannelMap, readChannelMap } from './channel-map';
import { compileDspModule } from './dsp';
import type { AudioInput } from './input';
import { InputPort } from './input-port';
import type { MixGraph } from './mix/graph';
import { GraphSender } from './mix/graph-changes';
import { effectsOf, packGraph } from './mix/packed-graph';
import { type FrameRange, filledRange, frameOnPath, type PlayPath } from './mix/play-path';
import type { SourceMap } from './mix/sources';
import { keepEngineAtHand, latencyHints, Output } from './output';
import { Playhead, type Sighting } from './playhead';
import { SourceFeed } from './source-feed';
import type { CaptureReport } from './threads/capture-messages';
import type { MixerCommand, MixerReport } from './threads/mixer-messages';

/** Source audio that the mixer holds around the playhead, in seconds: less of each where there are many tracks. */
const secondsBehind = 1;
const mostSecondsAhead = 4;
const leastSecondsAhead = 2;
const trackSecondsAhead = 64;
/** What it gets before it is told to play. */
const secondsAtOnce = 0.5;
/** For so long after another graph, the mixer keeps the audio of the one before: it fades over. */
const fadeMs = 100;
/** How often the output is asked whether sound was missing. */
const checkMs = 1000;
/** What the slowest device takes to begin. */
const mostStartMs = 5000;
/** The device is let go when nothing has played or been recorded for so long; it is back within milliseconds. */
const restAfterMs = 5000;

export type EngineState = 'stopped' | 'playing';

export interface PlayRange {
  from?: number;
  /** Where playback ends. None, or a loop: it goes on. */
  to?: number | null;
  loop?: FrameRange | null;
  /** Left out: playback that reaches it goes on at its end. */
  skip?: FrameRange | null;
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
  /** The mixer goes on at another frame: after a seek, at the end of a loop, past what is skipped. */
  jump: [from: number, to: number];
  tap: [tap: OutputTap];
  'fx-readout': [values: Map<string, Float32Array>, frame: number];
  /** Audio did not reach the mixer in time. `frame` is in the source, `at` on the timeline. */
  underrun: [dropout: { key: string; frame: number; at: number }];
  /** The mixer did not reach the device in time. */
  late: [dropout: { seconds: number; at: number }];
  'engine-error': [message: string];
  /** Something that the user should know, in words for the user. */
  notice: [message: string];
  /** The recording begins with what the device heard at this second of the audio clock. */
  'record-begin': [time: number];
  /** One array a recorded channel. */
  'record-data': [channels: Float32Array[]];
  /** The capture was switched off, and all that it had gathered has been announced. */
  'record-end': [];
  'input-meter': [peaks: [number, number]];
  /** The input was closed from outside: its device went away, or the stream had to be replaced. */
  'input-ended': [];
}

/**
 * The one playback and record engine. It opens the output and the input, supplies the mixer on the audio thread
 * with the graph and its audio, and tells the rest of the program what is heard.
 */
export class AudioEngine extends Emitter<EngineEvents> {
  /** Frames a second that the output runs at. */
  rate = 48000;
  state: EngineState = 'stopped';
  meters: MeterLevels = { master: [0, 0], tracks: new Map() };

  readonly #playhead = new Playhead();
  readonly #port = new InputPort({
    receive: (report) => this.#receiveInput(report),
    lost: () => {
      this.#restSoon();
      this.emit('input-ended');
    },
  });
  #output: Output | null = null;
  #opening: Promise<void> | null = null;
  #feed = new SourceFeed((command, transfer) => this.#post(command, transfer));
  #graphs = new GraphSender();
  #graph: MixGraph = { rate: this.rate, tracks: [] };
  #sources: SourceMap = new Map();
  #changed = 0;
  /** By how many frames effects delay the mix. */
  #mixLatency = 0;
  /** Seconds of sound that the device had missed when it was last asked, and when that was. */
  #lost: number | null = null;
  #checked = 0;
  /** Counts plays and stops, so that a play knows whether it was overtaken while the output opened. */
  #starts = 0;
  #tapUsers = 0;
  #restTimer: ReturnType<typeof setTimeout> | undefined;
  #latencyHint = 'interactive';
  #deviceId = '';
  /** The DSP module could not be loaded, and the mixer plays without effects. */
  #lacksEffects = false;
  #outputMap: ChannelMap = [0, 1];

  constructor() {
    super();
    keepEngineAtHand();
  }

  get playing(): boolean {
    return this.state === 'playing';
  }

  get input(): AudioInput | null {
    return this.#port.input;
  }

  /** The range that playback goes round in. */
  get loop(): FrameRange | null {
    return this.#playhead.path.loop;
  }

  /** Where the mixer was last known to be, and when by the audio clock. */
  get lastPos(): Sighting {
    return this.#playhead.last;
  }

  /** The frame that is heard now; between two reports it is a fraction. */
  get position(): number {
    if (!this.#output || !this.playing) return this.lastPos.frame;
    return Math.max(0, this.#playhead.at(this.#now - this.outputLatencyFrames / this.rate, this.rate));
  }

  /** Frames between a sample entering the mix and being heard. */
  get outputLatencyFrames(): number {
    return Math.round((this.#output?.latency ?? 0) * this.rate) + this.#mixLatency;
  }

  /** How many channels the output device has; undefined until it is open. */
  get outputChannels(): number | undefined {
    return this.#output?.context.destination.maxChannelCount;
  }

  /** Replaces what plays. While playing, the new graph goes on at the same frame. */
  setGraph(graph: MixGraph, sources: SourceMap): void {
    this.#graph = graph;
    this.#sources = sources;
    this.#changed = performance.now();
    if (this.playing) this.#sendSoon(this.position);
    this.#sendGraph();
    if (!this.playing) this.#prepareOutput();
  }

  /** Starts, or starts anew from another place. A `stop` or `play` before the output is open overtakes it. */
  async play({ from = 0, to = null, loop = null, skip = null }: PlayRange = {}): Promise<void> {
    const path = { to: to && Math.round(to), loop: wholeRange(loop), skip: wholeRange(skip) };
    const first = frameOnPath(path, Math.max(0, Math.round(from)));
    const rate = this.#graph.rate ?? this.rate;
    this.#protectRecording(rate);
    if (!this.playing && !this.input && this.#output?.latencyHint !== this.#latencyHint) this.#closeOutput();
    const start = ++this.#starts;
    this.#lost = null;
    this.#checked = 0;
    this.#playhead.put({ frame: first, time: this.#now });
    this.#playhead.path = path;
    this.#setState('playing');
    try {
      await this.#ensureOutput(rate);
      if (this.#lacksEffects) await this.#loadEffects();
    } catch (error) {
      if (start === this.#starts) this.#setState('stopped');
      throw error;
    }
    if (start !== this.#starts) return;
    // A seek may have moved the playhead meanwhile.
    const { frame } = this.lastPos;
    const run = this.#playhead.put({ frame, time: this.#now });
    this.#start(frame, { type: 'play', run, from: frame, ...this.#playhead.path });
    this.#expectBeginning(start);
  }

  /** Where there is no sound output, the audio clock stands, and browsers say nothing of it. */
  #expectBeginning(start: number): void {
    const begun = this.#now;
    setTimeout(() => {
      if (start !== this.#starts || !this.playing || this.#now > begun) return;
      this.stop();
      this.emit('notice', 'Nothing can be heard: this device has no sound output, or the browser blocks it.');
    }, mostStartMs);
  }

  /** Returns the frame where playback stopped. */
  stop(): number {
    this.#starts++;
    const frame = Math.round(this.position);
    this.#post({ type: 'stop', run: this.#playhead.put({ frame, time: this.#now }) });
    this.#setState('stopped');
    return frame;
  }

  seek(frame: number): void {
    const target = Math.max(0, Math.round(frame));
    const from = this.position;
    const run = this.#playhead.put({ frame: target, time: this.#now });
    this.#start(target, { type: 'seek', run, frame: target });
    if (this.playing) this.emit('jump', from, target);
  }

  setLoop(loop: FrameRange | null): void {
    this.#turn({ ...this.#playhead.path, loop: wholeRange(loop) });
    this.#post({ type: 'loop', loop: wholeRange(loop) });
  }

  setSkip(skip: FrameRange | null): void {
    this.#turn({ ...this.#playhead.path, skip: wholeRange(skip) });
    this.#post({ type: 'skip', skip: wholeRange(skip) });
  }

  /** Moves the end of what plays. Playback that is past it ends at once. */
  setEnd(to: number | null): void {
    this.#turn({ ...this.#playhead.path, to });
    this.#post({ type: 'end', to });
  }

  /** Counts users of the output tap; it runs while there is one. */
  tap(on: boolean): void {
    this.#tapUsers = Math.max(0, this.#tapUsers + (on ? 1 : -1));
    this.#post({ type: 'tap', on: this.#tapUsers > 0 });
  }

  /** Opens a device, or the default one, in place of the input before it. `closeInput` cancels a pending call. */
  openInput({ deviceId }: { deviceId?: string } = {}): Promise<AudioInput> {
    return this.#port.open(deviceId, async () => {
      const { context } = await this.#ensureOutput(this.#graph.rate ?? this.rate);
      return context;
    });
  }

  /** Switches the capture on or off. Switched off, it still delivers what it had gathered, then `record-end`. */
  setRecording(on: boolean): void {
    this.#port.record(on);
  }

  closeInput(): void {
    this.#port.close();
    this.#restSoon();
  }

  /** Plays through a device, or the system's default for none. */
  async setSink(deviceId = ''): Promise<void> {
    this.#deviceId = deviceId;
    try {
      await this.#output?.setDevice(deviceId);
    } catch (error) {
      console.error('[engine] output device', error);
      const message = 'The chosen output device is not available; playing through the system default.';
      this.emit('engine-error', message);
    }
  }

  /** "interactive", "balanced" or "playback". Taken up when playback next starts from stopped. */
  setLatencyHint(hint: string): void {
    this.#latencyHint = latencyHints.includes(hint) ? hint : 'interactive';
  }

  setOutputMap(map: unknown): void {
    this.#outputMap = readChannelMap(map);
    this.#output?.route(this.#outputMap);
  }

  /** Holds for the next input that is opened. */
  setInputMap(map: unknown): void {
    this.#port.map = readChannelMap(map);
  }

  /** The audio clock, in seconds. */
  get #now(): number {
    return this.#output?.context.currentTime ?? 0;
  }

  /** The stream at this rate, opened when there is none. A recording keeps the stream that it runs on. */
  async #ensureOutput(rate: number): Promise<Output> {
    while (this.#opening) await this.#opening.catch(() => undefined);
    if (!this.#output?.runsAt(rate)) {
      this.#protectRecording(rate);
      this.#opening = this.#openOutput(rate).finally(() => {
        this.#opening = null;
      });
      await this.#opening;
    }
    const output = this.#output!;
    output.wake();
    return output;
  }

  /** A new stream would close the input: what is being recorded comes first. */
  #protectRecording(rate: number): void {
    if (!this.#port.recording || this.#output?.runsAt(rate)) return;
    throw new UserError('Recording goes on. Audio with another sample rate can be played when it has ended.');
  }

  /**
   * Opens the output as soon as there is something to play, so that the first Play need not wait for it. Until the user
   * has touched the page, as after a file was dropped on it, browsers keep it silent: it is woken by the first Play.
   */
  #prepareOutput(): void {
    const { rate = this.rate, tracks } = this.#graph;
    if (tracks.length === 0 || this.input || this.#opening || this.#output?.runsAt(rate)) return;
    this.#ensureOutput(rate).then(
      () => this.#restSoon(),
      () => undefined, // Play tries again, and says what is wrong.
    );
  }

  #restSoon(): void {
    clearTimeout(this.#restTimer);
    this.#restTimer = setTimeout(() => {
      if (!this.playing && !this.input) this.#output?.rest();
    }, restAfterMs);
  }

  async #openOutput(rate: number): Promise<void> {
    this.#closeOutput();
    const [output, module] = await Promise.all([
      Output.open(rate, this.#latencyHint),
      compileDspModule().catch(() => null),
    ]);
    this.#output = output;
    this.#feed = new SourceFeed((command, transfer) => this.#post(command, transfer));
    this.rate = output.context.sampleRate;
    output.mixer.port.onmessage = ({ data }: MessageEvent<MixerReport>) => this.#receive(data);
    output.route(this.#outputMap);
    if (this.#deviceId) void this.setSink(this.#deviceId);
    this.#post({ type: 'init', module });
    this.#lacksEffects = module === null;
    this.#graphs = new GraphSender();
    this.#mixLatency = 0;
    this.#lost = null;
    this.#sendGraph();
    this.#post({ type: 'tap', on: this.#tapUsers > 0 });
    if (this.rate !== rate) {
      this.emit('notice', `This device plays at ${this.rate} Hz, not ${rate} Hz: speed and pitch are wrong.`);
    }
  }

  /** Tries again what failed when the output was opened. */
  async #loadEffects(): Promise<void> {
    const module = await compileDspModule().catch(() => null);
    if (module) {
      this.#post({ type: 'init', module });
      this.#lacksEffects = false;
    } else if (effectsOf(packGraph(this.#graph)).some((entry) => entry.enabled)) {
      this.emit(
        'notice',
        'Effects could not be loaded, and playback goes without them. The next Play tries again.',
      );
    }
  }

  #closeOutput(): void {
    if (this.input) {
      this.closeInput();
      this.emit('input-ended');
    }
    this.#output?.close();
    this.#output = null;
  }

  #post(command: MixerCommand, transfer: Transferable[] = []): void {
    this.#output?.mixer.port.postMessage(command, transfer);
  }

  #sendGraph(): void {
    if (!this.#output) return;
    const { change, moving } = this.#graphs.follow(this.#graph);
    this.#post({ type: 'graph', change }, moving);
  }

  #setState(state: EngineState): void {
    if (state === this.state) return;
    this.state = state;
    if (!this.playing) this.#restSoon();
    this.emit('state', state);
  }

  #turn(path: PlayPath): void {
    if (!this.playing) {
      this.#playhead.path = path;
      return;
    }
    this.#playhead.turn(path, this.#now, this.rate);
    this.#stream();
  }

  /** Sends a command that makes the mixer play from a frame, with what it needs at once; the rest follows. */
  #start(frame: number, command: MixerCommand): void {
    this.#sendSoon(frame);
    this.#post(command);
    this.#stream(frame);
  }

  #sendSoon(frame: number): void {
    if (!this.#output) return;
    const end = frame + secondsAtOnce * this.rate;
    this.#feed.send(packGraph(this.#graph).tracks, this.#sources, { start: frame, end });
  }

  #stream(frame = this.position): void {
    if (!this.#output) return;
    const { tracks } = packGraph(this.#graph);
    const rate = this.#graph.rate ?? this.rate;
    const seconds = Math.min(
      mostSecondsAhead,
      Math.max(leastSecondsAhead, trackSecondsAhead / tracks.length),
    );
    const ahead = seconds * rate;
    const { loop, skip } = this.#playhead.path;
    const jumps = [filledRange(loop)?.start, filledRange(skip)?.end];
    const windows = [
      { start: frame - secondsBehind * rate, end: frame + ahead },
      ...jumps.filter((to) => to !== undefined).map((to) => ({ start: to, end: to + ahead })),
    ];
    if (performance.now() - this.#changed > fadeMs) this.#feed.takeBack(tracks, windows);
    this.#feed.supply(tracks, this.#sources, windows);
  }

  /** Tells when the device had to do without sound, as far as the browser knows. */
  #checkOutput(): void {
    const now = performance.now();
    if (now - this.#checked < checkMs) return;
    this.#checked = now;
    const lost = this.#output?.lostSeconds ?? 0;
    const seconds = lost - (this.#lost ?? lost);
    this.#lost = lost;
    if (seconds > 0) this.emit('late', { seconds, at: this.position });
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
        this.#playhead.see(report, report.jumped);
        if (report.jumped) this.#announceJump(report.frame);
        break;
      case 'meters': {
        this.#playhead.see(report);
        const tracks = report.tracks.map(([id, left, right]): [string, [number, number]] => [
          id,
          [left, right],
        ]);
        this.meters = { master: report.master, tracks: new Map(tracks) };
        // These reports also keep time for the supply: in a hidden tab, timers may come once a minute.
        this.#stream();
        this.#checkOutput();
        this.emit('meters', this.meters);
        break;
      }
      case 'ended':
        this.#playhead.put({ frame: report.frame, time: this.#now });
        this.#setState('stopped');
        this.emit('ended', report.frame);
        break;
      case 'readouts':
        this.emit('fx-readout', new Map(report.list), Math.max(0, report.frame - this.#mixLatency));
        break;
      case 'tap':
        this.emit('tap', { ...report, frame: Math.max(0, report.frame - this.#mixLatency) });
        break;
      case 'latency':
        this.#mixLatency = report.frames;
        break;
      case 'used':
        this.#feed.reuse(report.channels);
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

  #receiveInput(report: CaptureReport): void {
    if (report.type === 'data') this.emit('record-data', report.channels);
    else if (report.type === 'begin') this.emit('record-begin', report.time);
    else if (report.type === 'end') this.emit('record-end');
    else this.emit('input-meter', report.peak);
  }
}

function wholeRange(range: FrameRange | null): FrameRange | null {
  return range && { start: Math.round(range.start), end: Math.round(range.end) };
}
