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
import { recordingName } from './new-recording';
import { type RecordedTake, Recording, type RecordingOptions } from './recording';
import type { TakeBuffer } from './take-buffer';
import { holdWakeLock } from './wake-lock';

/** The interval at which the display of the take is updated. */
const displayIntervalMs = 120;
/** The time without input after which the user is notified. */
const stallTimeoutMs = 3000;
/** The longest wait for the last block of input. A disconnected device may never send it. */
const lastBlockTimeoutMs = 1000;
/** The wait for pending input after a timeout. If the page was blocked, browsers may run all due timers first. */
const pendingInputMs = 100;

export interface RecordOptions extends RecordingOptions {
  /** The id of the input device. Default: the one chosen in the settings. */
  deviceId?: string;
  /** Whether playback continues, which a recording into a document stops by default. */
  keepPlaying?: boolean;
  /**
   * The document that a take without `document` belongs to, such as a session. The recording ends when it is closed.
   */
  owner?: AppDocument;
  /** Awaited before a recording ends. Until it resolves, the input is still recorded. */
  beforeStop?(recording: Recording): Promise<void>;
  /**
   * Puts a take without `document` into one or more documents. Returns one of them and the length that was kept, or
   * null if nothing was.
   */
  placeTake?(take: RecordedTake): Promise<Pick<RecordedTake, 'document' | 'frames' | 'sampleRate'> | null>;
  /**
   * Runs when the input is open, and the recording starts when it resolves. If it returns false, the recording is
   * cancelled.
   */
  preroll?(signal: AbortSignal): Promise<boolean>;
}

/**
 * Records the audio input, one recording at a time. A lost device, an undo, a closed file or a lack of memory ends the
 * recording, keeps what was recorded, and notifies the user.
 */
export class Recorder {
  phase: 'idle' | 'opening' | 'preroll' | 'recording' | 'stopping' = 'idle';
  /** The document that is being recorded into. */
  document: AudioDocument | null = null;
  readonly #app: App;
  /** Cancels the start that is under way. Null: there is none. */
  #pendingStart: AbortController | null = null;
  #recording: Recording | null = null;
  #options: RecordOptions = {};
  #stopping: Promise<RecordedTake> | null = null;
  #showTimer: ReturnType<typeof setTimeout> | undefined;
  #stallTimer: ReturnType<typeof setTimeout> | undefined;
  /** The number of times that the user was notified of missing input during this recording. */
  #stalls = 0;
  #releaseWakeLock: (() => void) | undefined;

  constructor(app: App) {
    this.#app = app;
    app.engine.on('record-data', (input, times) => this.#receive(input, times));
    app.engine.on('input-ended', () => this.#handleLostInput());
  }

  /** True from the request for the input until the take is in its document. */
  get active(): boolean {
    return this.phase !== 'idle';
  }

  get take(): TakeBuffer | null {
    return this.#recording?.take ?? null;
  }

  /** The document that can't be closed before the recording has ended. */
  get owner(): AppDocument | null {
    return this.document ?? (this.active ? (this.#options.owner ?? null) : null);
  }

  /** Opens the input, which may wait for the user's permission, and starts the recording. */
  async start(options: RecordOptions = {}): Promise<void> {
    if (this.active) return;
    const start = new AbortController();
    const { signal } = start;
    this.#pendingStart = start;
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

  /** Ends the recording and returns its take. Cancels a start that is still under way. */
  async stop(): Promise<RecordedTake | null> {
    if (this.#pendingStart) this.#cancelStart();
    if (this.#recording) this.#stopping ??= this.#finish(this.#recording);
    return this.#stopping;
  }

  /** Ends the recording for a reason other than the user's request, and notifies them of it. */
  async end(reason: string): Promise<void> {
    if (this.phase === 'recording') {
      this.#app.notify(`Recording ended: ${reason}. What was recorded is kept.`, { warning: true });
    }
    await this.stop();
  }

  /** Returns null if the pre-roll was cancelled. */
  async #prepare(options: RecordOptions, signal: AbortSignal): Promise<Recording | null> {
    const app = this.#app;
    const { document, deviceId = chosenInput(app.prefs), keepPlaying, preroll } = options;
    this.#setPhase('opening');
    const stopsPlayback = document !== undefined && !keepPlaying;
    if (stopsPlayback && app.engine.playing) app.stop();
    const request = { deviceId, withoutPlayback: stopsPlayback && !preroll, exact: true };
    const [dsp] = await Promise.all([loadDsp().catch(() => null), openInput(app, request, signal)]);
    if (options.compensate) await app.engine.whenOutputSettled();
    signal.throwIfAborted();
    if (preroll) {
      this.#setPhase('preroll');
      if (!(await preroll(signal))) return null;
    }
    return new Recording(app.engine, dsp, options);
  }

  #begin(recording: Recording, isPunchIn: boolean): void {
    const app = this.#app;
    this.#pendingStart = null;
    this.#recording = recording;
    this.phase = 'recording';
    this.#releaseWakeLock = holdWakeLock();
    app.engine.setRecording(true);
    app.recording = true;
    app.meterInput?.(true);
    app.emit('transport', 'recording');
    app.setStatus(isPunchIn ? 'Recording (punch in)...' : 'Recording...');
    announce('Recording');
    this.#stalls = 0;
    this.#watchInput();
  }

  /**
   * Restarts the watchdog timer of the input, which can stop without an event, such as when a phone call takes the
   * audio device. Browsers don't resume it by themselves after that, so this tries it repeatedly. Some headsets send
   * nothing during pauses, so each notice doubles the time until the next one.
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
    const checkSoon = () => {
      this.#stallTimer = setTimeout(check, pendingInputMs);
    };
    this.#stallTimer = setTimeout(checkSoon, isStalled ? stallTimeoutMs : stallTimeoutMs * 2 ** this.#stalls);
  }

  #receive(input: readonly Float32Array[], times?: InputTimes): void {
    const recording = this.#recording;
    if (!recording) return;
    try {
      recording.receive(input, times);
      // A microphone that is switched off sends digital silence, without an event.
      if (input.some((samples) => samples.some((sample) => sample !== 0))) this.#watchInput();
    } catch (error) {
      console.error('[recorder]', error);
      void this.end('this browser has no memory left for it');
    }
    this.#showTimer ??= setTimeout(() => this.#show(recording), displayIntervalMs);
    this.#app.emit('take-data', recording);
    if (recording.take.full) void this.stop();
  }

  #show(recording: Recording): void {
    this.#showTimer = undefined;
    if (!recording.show()) void this.end('its file was changed');
  }

  async #finish(recording: Recording): Promise<RecordedTake> {
    const { beforeStop, placeTake } = this.#options;
    this.phase = 'stopping';
    await beforeStop?.(recording);
    await endCapture(this.#app.engine);
    clearTimeout(this.#stallTimer);
    clearTimeout(this.#showTimer);
    this.#showTimer = undefined;
    let take: RecordedTake | undefined;
    try {
      take = await this.#storeTake(recording);
    } finally {
      this.#recording = null;
      this.#stopping = null;
      this.#reset();
      this.#app.emit('take-end', take ?? null);
    }
    const seconds = (take.frames / take.sampleRate).toFixed(1);
    this.#app.setStatus(take.frames > 0 ? `Recorded ${seconds} seconds` : 'Recording stopped');
    if (!placeTake) announce(take.frames > 0 ? `Recording stopped, ${seconds} seconds` : 'Recording stopped');
    return take;
  }

  async #storeTake(recording: Recording): Promise<RecordedTake> {
    try {
      recording.endInput();
    } catch (error) {
      console.error('[recorder]', error);
    }
    const take = recording.finish();
    const { placeTake } = this.#options;
    if (placeTake) return { ...take, frames: 0, ...(await placeTake(take)) };
    if (!recording.document || take.document || take.frames === 0) return take;
    return { ...take, document: this.#openInNewFile(take) };
  }

  /** Opens a take in a new file, since it would play at a wrong speed in a document of another sample rate. */
  #openInNewFile({ channels, sampleRate }: RecordedTake): AudioDocument {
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

  #handleLostInput(): void {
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
    this.#pendingStart?.abort();
    this.#pendingStart = null;
    this.#reset();
  }

  #reset(): void {
    const app = this.#app;
    this.phase = 'idle';
    this.#releaseWakeLock?.();
    this.document = null;
    // The options would keep a closed session and its audio in memory.
    this.#options = {};
    app.recording = false;
    releaseInput(app);
    app.emit('transport', app.engine.state);
  }

  #setPhase(phase: 'opening' | 'preroll'): void {
    this.phase = phase;
    this.#app.emit('transport', this.#app.engine.state);
  }
}

/** Ends the capture and waits for its last block. */
function endCapture(engine: AudioEngine): Promise<void> {
  return new Promise((resolve) => {
    engine.once('record-end', resolve);
    setTimeout(() => setTimeout(resolve, pendingInputMs), lastBlockTimeoutMs);
    engine.setRecording(false);
  });
}

declare module '../core/services' {
  interface AppEvents {
    /** A take has grown. */
    'take-data': [recording: Recording];
    /** A take has ended. Null: it could not be completed. */
    'take-end': [take: RecordedTake | null];
  }
}
