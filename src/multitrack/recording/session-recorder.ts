import { AudioDocument } from '../../audio/audio-document';
import type { SampleChannel } from '../../audio/samples';
import type { App } from '../../core/app';
import { createMarker, markersInRange } from '../../core/documents/markers';
import { stripExtension } from '../../core/file-names';
import { announce } from '../../core/ui/toast';
import { type FrameRange, filledRange } from '../../engine/mix/play-path';
import { showCountdown } from '../../recording/preroll';
import { type RecordedTake, type Recording, roundTripSeconds } from '../../recording/recording';
import type { SessionDocument } from '../../session/document';
import { topLevel } from '../../session/edits/clips';
import { sessionBaseName } from '../../session/media-names';
import { armedTracks, findTrack } from '../../session/queries';
import { type Clip, createClip, type Track } from '../../session/records';
import { sourceFromDocument } from '../../session-work/media/mirrors';
import { addTakes, splitTakes, type TakeSlice, takeToHear } from './takes';

/** Less than this is a slip of the finger. */
const fewestFrames = 16;
/** How long to wait for the last of the input. A device that is gone may never send it. */
const longestWaitMs = 2000;
/** Browsers are wrong about the latency by some milliseconds at any one time. Several seconds tell. */
const mostLatencies = 200;

/** A recording from the request for the input until its takes are on their tracks. */
interface SessionTake {
  readonly session: SessionDocument;
  /** The tracks that were armed when it began. */
  readonly armed: readonly Track[];
  /** Where playback starts. */
  readonly from: number;
  readonly punch: FrameRange | null;
  readonly loop: boolean;
  /** Playback has begun: where it ends, the recording does. */
  plays?: boolean;
  /** When the input begins, in seconds of the audio clock. */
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
      if (take.latencies.length < mostLatencies) take.latencies.push(roundTripSeconds(engine));
    });
    app.on('transport', (state) => {
      const ends = state === 'stopped' && this.#take?.plays && app.recorder?.phase === 'recording';
      if (ends && !engine.playing) void app.recorder?.stop();
    });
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

  /** From the request for the input until the takes are on their tracks. */
  get active(): boolean {
    return this.#take !== null;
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
    const punch = filledRange(session.selection);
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
      console.error('[session recorder]', error);
      app.notify('The microphone could not be opened. Check the browser permission.', { error: true });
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
    app.transport.sound.sync();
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
    const frames = (engine.lastPos.time - mixingTime(take, recording)) * recording.sampleRate;
    return new Promise((resolve) => {
      const forget = engine.on('record-data', () => {
        if (recording.take.length >= frames) end();
      });
      const timer = setTimeout(end, longestWaitMs);
      function end(): void {
        forget();
        clearTimeout(timer);
        resolve();
      }
    });
  }

  /** Puts the takes on their tracks, as clips of files of their own. */
  async #place(take: SessionTake, recorded: RecordedTake) {
    const app = this.#app;
    const { session, armed, from, punch, loop } = take;
    session.recordedTo = 0;
    // The input is switched on first, so that nothing is missing.
    const begun = mixingTime(take, recorded);
    const early = Math.max(0, Math.round(((take.played ?? begun) - begun) * session.sampleRate));
    const channels = recorded.channels.map((channel) => channel.slice(Math.min(early, channel.length)));
    const { length } = channels[0];
    if (length <= fewestFrames) {
      app.notify('Nothing was recorded.');
      return null;
    }
    const slices = splitTakes(length, from, punch, loop, session.sampleRate);
    if (slices.length === 0) {
      app.notify('Recording stopped before the selection.');
      return null;
    }
    const tracks = armed.flatMap(({ id }) => findTrack(session.state, id) ?? []);
    const { mono, stereo } = cutTakes(channels, slices);
    const soundsOf = (track: Track) => (track.channels === 1 ? mono : stereo);
    const openFiles = (track: Track) => this.#openFiles(session, track, slices, soundsOf(track));
    const files = tracks.map(openFiles);
    // What no track that is left holds of the take is still there as files.
    const held = new Set(tracks.map(soundsOf));
    const deleted = held.has(stereo) ? [] : armed.filter((track) => !held.has(soundsOf(track)));
    const others = deleted.flatMap(openFiles);
    if (tracks.length > 0 && app.documents.includes(session)) {
      await this.#addClips(session, tracks, files, slices);
    }
    const places = others.map(({ name }) => `"${name}"`);
    if (places.length > 0)
      app.notify(`The track is gone. The take is in ${places.join(', ')}.`, { warning: true });
    const count = slices.length > 1 ? slices.length : tracks.length + deleted.length;
    announce(count === 1 ? 'Recorded 1 take' : `Recorded ${count} takes`);
    // What came in before the first of them, and after the last one, is no part of them.
    const frames = slices.reduce((sum, { length: recordedFrames }) => sum + recordedFrames, 0);
    return { document: files.flat()[0] ?? others[0], frames, sampleRate: session.sampleRate };
  }

  #openFiles(
    session: SessionDocument,
    track: Track,
    slices: readonly TakeSlice[],
    sounds: readonly (readonly SampleChannel[])[],
  ): AudioDocument[] {
    const app = this.#app;
    return slices.map(({ length, at }, index) => {
      const number = slices.length > 1 ? ` ${index + 1}` : '';
      const markers = app.prefs.get('markersInMixdowns')
        ? markersInRange(session.state.markers, at, at + length).map(createMarker)
        : [];
      const file = new AudioDocument({
        name: app.uniqueName(`${track.name}_Take${number}`, '.wav'),
        sampleRate: session.sampleRate,
        channels: sounds[index],
        markers,
        info: { bitDepth: 32, format: 'wav' },
      });
      file.savedState = null;
      return app.addDocument(file, { activate: false });
    });
  }

  /** One clip a take. The one that is heard lies on top. */
  async #addClips(
    session: SessionDocument,
    tracks: readonly Track[],
    files: readonly (readonly AudioDocument[])[],
    slices: readonly TakeSlice[],
  ): Promise<void> {
    const sources = await Promise.all(files.flat().map((file) => sourceFromDocument(session, file)));
    const z = topLevel(session.state);
    const heard = takeToHear(slices);
    const clips = tracks.map(({ id: trackId }, row) =>
      slices.map(({ length, at: start }, index): Clip => {
        const name = stripExtension(files[row][index].name);
        const sourceId = sources[row * slices.length + index];
        return createClip({
          trackId,
          sourceId,
          name,
          start,
          length,
          z: index === heard ? z + slices.length : z + index,
        });
      }),
    );
    this.#app.activate(session);
    session.apply(slices.length > 1 ? 'Record Takes' : 'Record', addTakes(session.state, clips), {
      clips: clips.map((takes) => takes[heard].id),
    });
    session.setCursor(slices[0].at);
  }
}

/** The channels of each take. Tracks share them, so that a backup or an archive holds them once. */
function cutTakes([left, right = left]: readonly SampleChannel[], slices: readonly TakeSlice[]) {
  const cut = (channels: readonly SampleChannel[]) =>
    slices.map(({ start, length }) => channels.map((channel) => channel.slice(start, start + length)));
  return { mono: cut([left]), stereo: cut([left, right]) };
}

/** When was mixed what a recording begins with, in seconds of the audio clock. */
function mixingTime(
  { begun = 0, latencies }: SessionTake,
  { latencyFrames, sampleRate }: Pick<RecordedTake, 'latencyFrames' | 'sampleRate'>,
): number {
  const dropped = latencyFrames / sampleRate;
  const latency = latencies.toSorted((a, b) => a - b)[latencies.length >> 1] ?? dropped;
  return begun + dropped - latency;
}
