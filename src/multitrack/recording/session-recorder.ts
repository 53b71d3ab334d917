import { AudioDocument } from '../../audio/audio-document';
import { SampleChannel } from '../../audio/samples';
import type { App } from '../../core/app';
import { passageToReplace } from '../../recording/passage-to-replace';
import { showCountdown } from '../../recording/preroll';
import { type RecordedTake, type Recording, roundTripSeconds } from '../../recording/recording';
import type { SessionDocument } from '../../session/document';
import { sessionBaseName } from '../../session/media-names';
import { armedTracks } from '../../session/queries';
import { placeTakes, type RecordingPlace } from './place-takes';

/** How long to wait for the last of the input. A device that is gone may never send it. */
const maxWaitMs = 2000;
/** Browsers are wrong about the latency by some milliseconds at any one time. Several seconds tell. */
const maxLatencies = 200;

/** A recording from the request for the input until its takes are on their tracks. */
interface SessionTake extends RecordingPlace {
  /** Playback has begun: where it ends, the recording does. */
  plays?: boolean;
  /** The start of an input without times, in seconds of the audio clock. */
  begun?: number;
  /** When playback stood at `from`. */
  played?: number;
  /** From being mixed to coming back in, in seconds, as it was told again and again during playback. */
  readonly latencies: number[];
  /** Takes the countdown of the pre-roll away. */
  endCountdown?: () => void;
}

export interface GrowingTake {
  readonly start: number;
  readonly tracks: readonly string[];
}

/** Records the audio input into the armed tracks of a session while that plays. */
export class SessionRecorder {
  readonly #app: App;
  #take: SessionTake | null = null;

  constructor(app: App) {
    this.#app = app;
    const { engine } = app;
    engine.on('record-begin', (time) => {
      if (this.#take) this.#take.begun ??= time;
    });
    engine.on('meters', () => {
      const take = this.#take;
      if (!take || !engine.playing) return;
      const { frame, time } = engine.lastPos;
      take.played ??= time - (frame - take.from) / engine.rate;
      take.session.recordedTo = frame;
      if (take.latencies.length < maxLatencies) take.latencies.push(roundTripSeconds(engine));
    });
    app.on('transport', (state) => {
      const ends = state === 'stopped' && this.#take?.plays && app.recorder?.phase === 'recording';
      if (ends && !engine.playing) void app.recorder?.stop();
    });
  }

  /** From the request for the input until the takes are on their tracks. */
  get active(): boolean {
    return this.#take !== null;
  }

  /** What is coming in for a session right now. */
  growingTake(session: SessionDocument): GrowingTake | null {
    const take = this.#take;
    if (take?.session !== session || !take.plays || !this.#app.engine.playing) return null;
    return { start: take.punch?.start ?? take.from, tracks: this.recordedTracks(session) };
  }

  recordedTracks(session: SessionDocument): readonly string[] {
    const take = this.#take;
    return take?.session === session ? take.armed.map(({ id }) => id) : [];
  }

  /** A hasty second press does nothing while the input still opens. */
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
    const punch = passageToReplace(session, session.cursor);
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
        draft: this.#draftOf(take),
        sampleRate,
        compensate: true,
        lastInput: (recording) => this.#lastInput(take, recording),
        place: (recorded) =>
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

  /** What is left of a take should the page crash: a file that tells where it belongs. */
  #draftOf({ session, armed, from }: SessionTake): AudioDocument {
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
    take.plays = true;
    const { engine, prefs } = app;
    if (!engine.playing) await app.recorder?.stop();
    else if (punch && prefs.get('prerollCountdown'))
      take.endCountdown = showCountdown(() => (punch.start - engine.position) / session.sampleRate);
  }

  /** Ends playback, and resolves when what was played last has been heard and has come back in. */
  #lastInput(take: SessionTake, recording: Recording): Promise<void> {
    const { engine } = this.#app;
    take.endCountdown?.();
    if (engine.playing) this.#app.transport.end();
    const frames = (engine.lastPos.time - this.#mixingTime(take, recording)) * recording.sampleRate;
    return new Promise((resolve) => {
      const forget = engine.on('record-data', () => {
        if (recording.take.length >= frames) end();
      });
      const timer = setTimeout(end, maxWaitMs);
      function end(): void {
        forget();
        clearTimeout(timer);
        resolve();
      }
    });
  }

  async #place(take: SessionTake, recorded: RecordedTake) {
    const { session, played } = take;
    session.recordedTo = 0;
    // The input is switched on first, so that nothing is missing.
    const begun = this.#mixingTime(take, recorded);
    const early = Math.round(((played ?? begun) - begun) * session.sampleRate);
    const channels = recorded.channels.map((channel) =>
      early < 0
        ? SampleChannel.silence(-early).concat(channel)
        : channel.slice(Math.min(early, channel.length)),
    );
    return placeTakes(this.#app, take, channels);
  }

  /** The second of the audio clock at which the sound that a take begins with was mixed. */
  #mixingTime(
    { begun = 0, latencies }: SessionTake,
    {
      latencyFrames,
      sampleRate,
      heardFrom,
    }: Pick<RecordedTake, 'latencyFrames' | 'sampleRate' | 'heardFrom'>,
  ): number {
    const dropped = latencyFrames / sampleRate;
    const { mixLatencyFrames, rate } = this.#app.engine;
    if (heardFrom !== undefined) return heardFrom + dropped - mixLatencyFrames / rate;
    const latency = latencies.toSorted((a, b) => a - b)[latencies.length >> 1] ?? dropped;
    return begun + dropped - latency;
  }
}
