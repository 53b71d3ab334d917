import type { App } from '../../core/app';
import { activeSession } from '../../core/session';
import type { SessionDocument } from '../../session/document';
import type { Track, TrackParameter } from '../../session/records';
import { faderPositionToDb } from '../fader-curve';
import { mcuStrips, type SurfaceDisplay } from './mcu-protocol';
import type { SurfaceAction } from './surface-action';

type MixerAction = Exclude<SurfaceAction, { kind: 'command' }>;
type ParameterAction = Exclude<MixerAction, { kind: 'bank' | 'select' | 'toggle' | 'touch' }>;

/** Without a touch sensor, a control counts as released after this pause. */
const releaseMs = 500;

/** A movement of a fader or encoder until its release. */
interface Gesture {
  readonly trackId: string;
  readonly timer?: ReturnType<typeof setTimeout>;
  release(): void;
}

/** Connects a surface to the mixer of the active session. Its strips control a bank of eight visible tracks. */
export class SurfaceMixer {
  /** The index of the first strip's track among the visible ones. */
  #bank = 0;
  readonly #app: App;
  readonly #onRelease: () => void;
  /** The faders whose sensors report a touch. */
  readonly #touched = new Set<string>();
  /** The current gestures by control key. */
  readonly #gestures = new Map<string, Gesture>();

  /** `onRelease` is called when a control without a touch sensor counts as released. */
  constructor(app: App, onRelease: () => void) {
    this.#app = app;
    this.#onRelease = onRelease;
  }

  perform(action: MixerAction): void {
    if (action.kind === 'touch') {
      const fader = faderKey(action.strip);
      this.#release(fader);
      if (action.on) this.#touched.add(fader);
      return;
    }
    const session = activeSession(this.#app);
    if (!session) return;
    if (action.kind === 'bank') {
      this.#moveBank(session, action.delta);
      return;
    }
    const track = this.#trackFor(session, action);
    if (!track) return;
    if (action.kind === 'select') session.selectTrack(track.id);
    else if (action.kind === 'toggle') session.controls.toggle(track.id, action.key);
    else this.#move(session, track, action);
  }

  /** Releases all controls, for a surface that is disconnected. */
  releaseAll(): void {
    for (const control of [...this.#touched, ...this.#gestures.keys()]) this.#release(control);
  }

  #move({ controls }: SessionDocument, track: Track, action: ParameterAction): void {
    const control = controlKey(action);
    const previous = this.#gestures.get(control);
    clearTimeout(previous?.timer);
    // The strip controls another track if the bank has changed.
    if (previous && previous.trackId !== track.id) previous.release();
    const [param, value] = movedParam(action, () => controls.value(track, 'pan'));
    controls.set(track.id, param, value, 'input');
    const releaseAfterPause = () => {
      this.#release(control);
      this.#onRelease();
    };
    this.#gestures.set(control, {
      trackId: track.id,
      timer: this.#touched.has(control) ? undefined : setTimeout(releaseAfterPause, releaseMs),
      release: () => controls.release(track.id, param),
    });
  }

  #release(control: string): void {
    const gesture = this.#gestures.get(control);
    this.#touched.delete(control);
    this.#gestures.delete(control);
    clearTimeout(gesture?.timer);
    gesture?.release();
  }

  /** The current state of the mixer, for the lights and motor faders of the surface. */
  display(): SurfaceDisplay {
    const { engine, recording = false, loop } = this.#app;
    const session = activeSession(this.#app);
    const volume = (track: Track, strip: number) => {
      const fader = faderKey(strip);
      // Touch-sensitive faders stop their motors themselves, and expect their position back.
      const isMoving = this.#gestures.has(fader) && !this.#touched.has(fader);
      return isMoving ? undefined : session?.controls.value(track, 'volume');
    };
    const strips = session ? this.#strips(session) : [];
    return {
      strips: strips.map((track, strip) => ({
        ...track,
        select: track.id === session?.selectedTrack,
        volume: volume(track, strip),
      })),
      masterVolume: session ? volume(session.state.master, mcuStrips) : undefined,
      playing: engine.playing,
      recording,
      loop,
    };
  }

  #trackFor(session: SessionDocument, action: Exclude<MixerAction, { kind: 'bank' | 'touch' }>) {
    if ('strip' in action) return this.#strips(session)[action.strip];
    return action.kind === 'master' ? session.state.master : session.trackSelection;
  }

  /** Returns the tracks of the current bank. The next session may have too few tracks for it. */
  #strips(session: SessionDocument): Track[] {
    const tracks = visibleTracks(session);
    if (this.#bank >= tracks.length) this.#bank = 0;
    return tracks.slice(this.#bank, this.#bank + mcuStrips);
  }

  #moveBank(session: SessionDocument, delta: number): void {
    const { length } = visibleTracks(session);
    if (length === 0) return;
    this.#bank = Math.min(length - 1, Math.max(0, this.#bank + delta));
    const last = Math.min(length, this.#bank + mcuStrips);
    this.#app.setStatus(`Control surface: tracks ${this.#bank + 1}-${last}`);
  }
}

const faderKey = (strip: number) => `fader ${strip}`;

function controlKey(action: ParameterAction): string {
  if (action.kind === 'master') return faderKey(mcuStrips);
  return 'strip' in action ? `${action.kind} ${action.strip}` : action.kind;
}

/** Returns the parameter that an action changes, and its new value. Encoders send relative changes. */
function movedParam(action: ParameterAction, pan: () => number): [param: TrackParameter, value: number] {
  if (action.kind === 'pan') return ['pan', Math.min(100, Math.max(-100, pan() + action.delta))];
  if (action.kind === 'selectedPan') return ['pan', Math.round(action.value * 200 - 100)];
  return ['volume', Math.round(faderPositionToDb(action.value) * 10) / 10];
}

function visibleTracks({ state }: SessionDocument): Track[] {
  return state.tracks.filter(({ hidden }) => !hidden);
}
