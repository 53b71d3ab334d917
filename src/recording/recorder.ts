import { AudioDocument } from '../audio/audio-document';
import type { App } from '../core/app';
import { UserError } from '../core/command';
import type { AppDocument } from '../core/documents/document';
import { nonEmptyRange } from '../core/frame-range';
import { announce } from '../core/ui/toast';
import { loadDsp } from '../engine/dsp';
import type { AudioEngine, InputTimes } from '../engine/engine';
import { chosenInput, openInput, releaseInput } from './audio-input';
import { captureErrorMessage } from './input-errors';
import { keepAwake } from './keep-awake';
import { recordingName } from './new-recording';
import { type RecordedTake, Recording, type RecordingOptions } from './recording';
import type { TakeBuffer } from './take-buffer';

/** How often more of the take is shown. */
const showEveryMs = 120;
/** How long nothing may come in before the user hears of it. */
const stallMs = 3000;
/** How long to wait for the last of the input. A device that is gone may never send it. */
const lastBlockMs = 1000;

export interface RecordOptions extends RecordingOptions {
  /** Default: the one chosen in the settings. */
  deviceId?: string;
  /** Leaves playback alone, which a recording into a document stops. */
  keepPlaying?: boolean;
  /** What the take belongs to, when it is not recorded into it. The recording ends when that closes. */
  owner?: AppDocument;
  /** What to wait for when the recording is to end. The input goes on until then. */
  lastInput?(recording: Recording): Promise<void>;
  /** Puts a take without a document into one, or more. Gives one of them, and how much stays. Null: nothing does. */
  place?(take: RecordedTake): Promise<Pick<RecordedTake, 'document' | 'frames' | 'sampleRate'> | null>;
  /** Runs once the input is open; the recording begins at its end. False: it does not. */
  preroll?(signal: AbortSignal): Promise<boolean>;
}

/**
 * Records the audio input, one recording at a time. What has come in is kept whatever happens: a device that goes
 * away, an undo, a file that closes or a lack of memory only end the recording, and the user is told.
 */
export class Recorder {
  phase: 'idle' | 'opening' | 'preroll' | 'recording' | 'stopping' = 'idle';
  /** What is being recorded into. */
  document: AudioDocument | null = null;
  readonly #app: App;
  /** The start that is under way. */
  #start: AbortController | null = null;
  #recording: Recording | null = null;
  #options: RecordOptions = {};
  #stopping: Promise<RecordedTake> | null = null;
  #showTimer: ReturnType<typeof setTimeout> | undefined;
  #stallTimer: ReturnType<typeof setTimeout> | undefined;
  /** How often this recording was said to get nothing. */
  #stalls = 0;
  #letSleep: (() => void) | undefined;

  constructor(app: App) {
    this.#app = app;
    app.engine.on('record-data', (input, times) => this.#receive(input, times));
    app.engine.on('input-ended', () => this.#loseInput());
  }

  /** From the request for the input until the take is in its document. */
  get active(): boolean {
    return this.phase !== 'idle';
  }

  get take(): TakeBuffer | null {
    return this.#recording?.take ?? null;
  }

  /** The document that closes no earlier than the recording ends. */
  get owner(): AppDocument | null {
    return this.document ?? (this.active ? (this.#options.owner ?? null) : null);
  }

  /** Opens the input, which lasts as long as the user thinks about the permission, and records. */
  async start(options: RecordOptions = {}): Promise<void> {
    if (this.active) return;
    const start = new AbortController();
    const { signal } = start;
    this.#start = start;
    this.document = options.document ?? null;
    this.#options = options;
    let recording: Recording | null;
    try {
      recording = await this.#prepare(options, signal);
    } catch (error) {
      if (signal.aborted) return;
      this.#cancelStart();
      throw new UserError(captureErrorMessage(error), { cause: error });
    }
    if (signal.aborted) return;
    if (recording) this.#begin(recording, nonEmptyRange(options.replace) !== null);
    else this.#cancelStart();
  }

  /** Ends the recording and completes the take in its document. Cancels a start that is still under way. */
  async stop(): Promise<RecordedTake | null> {
    if (this.#start) this.#cancelStart();
    if (this.#recording) this.#stopping ??= this.#finish(this.#recording);
    return this.#stopping;
  }

  /** Stops for a reason that the user did not give, and says so. */
  async end(reason: string): Promise<void> {
    if (this.phase === 'recording') {
      this.#app.notify(`Recording ended: ${reason}. What was recorded is kept.`, { warning: true });
    }
    await this.stop();
  }

  /** Null when the pre-roll was stopped on the way. */
  async #prepare(options: RecordOptions, signal: AbortSignal): Promise<Recording | null> {
    const app = this.#app;
    const { document, deviceId = chosenInput(app.prefs), keepPlaying, preroll } = options;
    this.#enter('opening');
    const silencesPlayback = document !== undefined && !keepPlaying;
    if (silencesPlayback && app.engine.playing) app.stop();
    const wish = { deviceId, alone: silencesPlayback && !preroll, exact: true };
    const [dsp] = await Promise.all([loadDsp().catch(() => null), openInput(app, wish, signal)]);
    if (options.compensate) await app.engine.whenOutputSettled();
    signal.throwIfAborted();
    if (preroll) {
      this.#enter('preroll');
      if (!(await preroll(signal))) return null;
    }
    return new Recording(app.engine, dsp, options);
  }

  #begin(recording: Recording, punchesIn: boolean): void {
    const app = this.#app;
    this.#start = null;
    this.#recording = recording;
    this.phase = 'recording';
    this.#letSleep = keepAwake();
    app.engine.setRecording(true);
    app.recording = true;
    app.meterInput?.(true);
    app.emit('transport', 'recording');
    app.setStatus(punchesIn ? 'Recording (punch in)...' : 'Recording...');
    announce('Recording');
    this.#stalls = 0;
    this.#watchInput();
  }

  /**
   * An input can fall silent without an end, such as when a phone call takes the audio device. Browsers don't go on by
   * themselves when that is over, so the device is asked for again and again. Headsets that send nothing in pauses are given
   * longer after each notice.
   */
  #watchInput(isStalled = false): void {
    clearTimeout(this.#stallTimer);
    const check = () => {
      if (this.phase !== 'recording') return;
      const { engine } = this.#app;
      if (!isStalled) {
        this.#app.notify('No audio is coming in. Check the audio devices.', { error: true });
        this.#stalls++;
      }
      engine.resumeOutput();
      this.#watchInput(true);
    };
    // After a page has hung, browsers may run timers before pending messages.
    const checkSoon = () => {
      this.#stallTimer = setTimeout(check);
    };
    this.#stallTimer = setTimeout(checkSoon, isStalled ? stallMs : stallMs * 2 ** this.#stalls);
  }

  #receive(input: readonly Float32Array[], times?: InputTimes): void {
    const recording = this.#recording;
    if (!recording) return;
    try {
      recording.receive(input, times);
      // A microphone that is switched off gives silence to the last bit, and browsers don't tell.
      if (input.some((samples) => samples.some((sample) => sample !== 0))) this.#watchInput();
    } catch (error) {
      console.error('[recorder]', error);
      void this.end('this browser has no memory left for it');
    }
    this.#showTimer ??= setTimeout(() => this.#show(recording), showEveryMs);
    this.#app.emit('take-data', recording);
    if (recording.take.full) void this.stop();
  }

  #show(recording: Recording): void {
    this.#showTimer = undefined;
    if (!recording.show()) void this.end('its file was changed');
  }

  async #finish(recording: Recording): Promise<RecordedTake> {
    const { lastInput, place } = this.#options;
    this.phase = 'stopping';
    await lastInput?.(recording);
    await endCapture(this.#app.engine);
    clearTimeout(this.#stallTimer);
    clearTimeout(this.#showTimer);
    this.#showTimer = undefined;
    let take: RecordedTake | undefined;
    try {
      take = await this.#complete(recording);
    } finally {
      this.#recording = null;
      this.#stopping = null;
      this.#rest();
      this.#app.emit('take-end', take ?? null);
    }
    const seconds = (take.frames / take.sampleRate).toFixed(1);
    this.#app.setStatus(take.frames > 0 ? `Recorded ${seconds} seconds` : 'Recording stopped');
    if (!place) announce(take.frames > 0 ? `Recording stopped, ${seconds} seconds` : 'Recording stopped');
    return take;
  }

  async #complete(recording: Recording): Promise<RecordedTake> {
    try {
      recording.endInput();
    } catch (error) {
      console.error('[recorder]', error);
    }
    const take = recording.finish();
    const { place } = this.#options;
    if (place) return { ...take, frames: 0, ...(await place(take)) };
    if (!recording.document || take.document || take.frames === 0) return take;
    return { ...take, document: this.#openAsFile(take) };
  }

  /** A take with another rate than its document would play at a wrong speed there. */
  #openAsFile({ channels, sampleRate }: RecordedTake): AudioDocument {
    const app = this.#app;
    const name = app.uniqueName(recordingName());
    const document = new AudioDocument({ name, sampleRate, channels });
    document.savedState = null;
    app.addDocument(document);
    app.notify(
      `The recording could not be converted to the sample rate of its file. It is in a new one, "${name}".`,
    );
    return document;
  }

  #loseInput(): void {
    if (this.phase === 'recording') {
      void this.end('the audio input is gone');
    } else if (this.phase === 'preroll') {
      this.#app.notify('The audio input is gone.', { error: true });
      this.#cancelStart();
    } else {
      releaseInput(this.#app);
      this.#app.emit('transport', 'metering');
    }
  }

  #cancelStart(): void {
    this.#start?.abort();
    this.#start = null;
    this.#rest();
  }

  #rest(): void {
    const app = this.#app;
    this.phase = 'idle';
    this.#letSleep?.();
    this.document = null;
    // They would keep a session with all its sound in the memory after it is closed.
    this.#options = {};
    app.recording = false;
    releaseInput(app);
    app.emit('transport', app.engine.state);
  }

  #enter(phase: 'opening' | 'preroll'): void {
    this.phase = phase;
    this.#app.emit('transport', this.#app.engine.state);
  }
}

/** Switches the capture off and waits for the last block. */
function endCapture(engine: AudioEngine): Promise<void> {
  return new Promise((resolve) => {
    engine.once('record-end', resolve);
    // Pending messages first, as above.
    setTimeout(() => setTimeout(resolve), lastBlockMs);
    engine.setRecording(false);
  });
}

declare module '../core/services' {
  interface AppEvents {
    /** More of a take has come in. */
    'take-data': [recording: Recording];
    /** No more follows. Null: something went wrong with the take. */
    'take-end': [take: RecordedTake | null];
  }
}
