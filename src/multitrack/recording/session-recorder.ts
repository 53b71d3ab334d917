import { AudioDocument } from '../../audio/audio-document';
import { sliceFrom } from '../../audio/channels';
import type { App } from '../../core/app';
import { showCountdown } from '../../recording/preroll';
import { punchRange } from '../../recording/punch-range';
import { type RecordedTake, type Recording, roundTripSeconds } from '../../recording/recording';
import type { SessionDocument } from '../../session/document';
import { sessionBaseName } from '../../session/media-names';
import { armedTracks } from '../../session/queries';
import { placeTakes, type RecordingPlace } from './place-takes';

/** The longest wait for the last input. A disconnected device may never send it. */
const lastInputTimeoutMs = 2000;
/** The number of latencies that are measured, over several seconds: a single one is wrong by some milliseconds. */
const maxLatencies = 200;

/** A recording, from the request for the input until its takes are on their tracks. */
interface SessionTake extends RecordingPlace {
  /** Whether playback has started. When it stops, the recording ends. */
  hasPlayed?: boolean;
  /** The time at which an input without times started, in seconds of the audio clock. */
  inputStart?: number;
  /** The time at which playback was at `from`, in seconds of the audio clock. */
  playbackStart?: number;
  /** The round-trip latency in seconds, measured repeatedly during playback. */
  readonly latencies: number[];
  /** Removes the countdown of the pre-roll. */
  endCountdown?: () => void;
}

export interface GrowingTake {
  readonly start: number;
  readonly tracks: readonly string[];
}

/** Records the audio input into the armed tracks of a session during playback. */
export class SessionRecorder {
  readonly #app: App;
  #take: SessionTake | null = null;

  constructor(app: App) {
    this.#app = app;
    const { engine } = app;
    engine.on('record-begin', (time) => {
      if (this.#take) this.#take.inputStart ??= time;
    });
    engine.on('meters', () => {
      const take = this.#take;
      if (!take || !engine.playing) return;
      const { frame, time } = engine.lastPos;
      take.playbackStart ??= time - (frame - take.from) / engine.rate;
      take.session.recordedTo = frame;
      if (take.latencies.length < maxLatencies) take.latencies.push(roundTripSeconds(engine));
    });
    app.on('transport', (state) => {
      const ends = state === 'stopped' && this.#take?.hasPlayed && app.recorder?.phase === 'recording';
      if (ends && !engine.playing) void app.recorder?.stop();
    });
  }

  /** True from the request for the input until the takes are on their tracks. */
  get active(): boolean {
    return this.#take !== null;
  }

  /** The take that is being recorded into a session. Null: none. */
  growingTake(session: SessionDocument): GrowingTake | null {
    const take = this.#take;
    if (take?.session !== session || !take.hasPlayed || !this.#app.engine.playing) return null;
    return { start: take.punch?.start ?? take.from, tracks: this.recordedTracks(session) };
  }

  recordedTracks(session: SessionDocument): readonly string[] {
    const take = this.#take;
    return take?.session === session ? take.armed.map(({ id }) => id) : [];
  }

  /** Starts or stops a recording. Does nothing while the input is opening, so that a double click doesn't cancel it. */
  async toggle(session: SessionDocument): Promise<void> {
    const { recorder } = this.#app;
    if (!recorder?.active) await this.start(session);
    else if (recorder.phase !== 'opening') await recorder.stop();
  }

  async start(session: SessionDocument): Promise<void> {
    const app = this.#app;
    const { recorder, engine, prefs } = app;
    if (!recorder || recorder.active) return;
    const armed = armedTracks(session.state);
    if (armed.length === 0) {
      app.notify('Arm a track for recording first (the R button in its header).');
      return;
    }
    if (engine.playing) app.stop();
    const punch = punchRange(session, session.cursor);
    const preroll = Math.round(prefs.get('prerollSeconds') * session.sampleRate);
    const take: SessionTake = {
      session,
      armed,
      from: Math.round(punch ? Math.max(0, punch.start - preroll) : session.cursor),
      punch,
      loop: punch !== null && app.transport.loop,
      latencies: [],
    };
    this.#take = take;
    const { sampleRate } = session;
    try {
      await recorder.start({
        owner: session,
        draft: this.#createDraft(take),
        sampleRate,
        compensate: true,
        beforeStop: (recording) => this.#waitForLastInput(take, recording),
        placeTake: (recorded) =>
          this.#place(take, recorded).finally(() => {
            this.#take = null;
          }),
      });
    } catch (error) {
      app.notify((error as Error).message, { error: true });
    }
    if (recorder.phase !== 'recording') this.#take = null;
    else await this.#play(take);
  }

  /** Creates a document that gives the recovery copy its name and metadata: these state the position in the session. */
  #createDraft({ session, armed, from }: SessionTake): AudioDocument {
    const { name, sampleRate } = session;
    const place = `from ${this.#app.formatTime(from, sampleRate)} in ${sessionBaseName(name)}`;
    return new AudioDocument({
      name: `${armed[0].name}_Take ${place}.wav`,
      sampleRate,
      channels: [],
      meta: { bextTimeRef: String(from) },
    });
  }

  async #play(take: SessionTake): Promise<void> {
    const app = this.#app;
    const { session, armed, from, punch, loop } = take;
    const { input } = app.engine;
    if (input && armed.some(({ monitor }) => monitor)) input.recorded.connect(input.src.context.destination);
    if (app.engine.playing) app.transport.end();
    app.activate(session);
    app.transport.graphSync.sync();
    const to = punch && !loop ? punch.end : Number.POSITIVE_INFINITY;
    await app.play({ from, to, loop });
    take.hasPlayed = true;
    const { engine, prefs } = app;
    if (!engine.playing) await app.recorder?.stop();
    else if (punch && prefs.get('prerollCountdown'))
      take.endCountdown = showCountdown(() => (punch.start - engine.position) / session.sampleRate);
  }

  /** Stops playback, and resolves when the input contains everything up to the end of what was audible. */
  #waitForLastInput(take: SessionTake, recording: Recording): Promise<void> {
    const { engine } = this.#app;
    take.endCountdown?.();
    if (engine.playing) this.#app.transport.end();
    const frames = (engine.lastPos.time - this.#mixingTime(take, recording)) * recording.sampleRate;
    return new Promise((resolve) => {
      const unsubscribe = engine.on('record-data', () => {
        if (recording.take.length >= frames) end();
      });
      const timer = setTimeout(end, lastInputTimeoutMs);
      function end(): void {
        unsubscribe();
        clearTimeout(timer);
        resolve();
      }
    });
  }

  async #place(take: SessionTake, recorded: RecordedTake) {
    const { session, playbackStart } = take;
    session.recordedTo = 0;
    // The input starts before playback, so that no audio is missing.
    const inputMixTime = this.#mixingTime(take, recorded);
    const leadFrames = Math.round(((playbackStart ?? inputMixTime) - inputMixTime) * session.sampleRate);
    const channels = recorded.channels.map((channel) => sliceFrom(channel, leadFrames));
    return placeTakes(this.#app, take, channels);
  }

  /**
   * Returns the time at which the audio was mixed that was audible at the first frame of a take, in seconds of the
   * audio clock.
   */
  #mixingTime(
    { inputStart = 0, latencies }: SessionTake,
    {
      latencyFrames,
      sampleRate,
      audibleAtStart,
    }: Pick<RecordedTake, 'latencyFrames' | 'sampleRate' | 'audibleAtStart'>,
  ): number {
    const droppedSeconds = latencyFrames / sampleRate;
    const { mixLatencyFrames, rate } = this.#app.engine;
    if (audibleAtStart !== undefined) return audibleAtStart + droppedSeconds - mixLatencyFrames / rate;
    const latency = latencies.toSorted((a, b) => a - b)[latencies.length >> 1] ?? droppedSeconds;
    return inputStart + droppedSeconds - latency;
  }
}
