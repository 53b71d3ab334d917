import type { App } from '../../core/app';
import { activeSession } from '../../core/session';
import type { SessionDocument } from '../../session/document';
import { silentVolume, type Track, type TrackLevel } from '../../session/records';
import { faderPositionToDb } from '../fader-curve';
import { mcuStrips, type SurfaceDisplay } from './mcu-protocol';
import type { SurfaceAction } from './surface-action';

type MixerAction = Exclude<SurfaceAction, { kind: 'command' }>;
type LevelAction = Exclude<MixerAction, { kind: 'bank' | 'select' | 'toggle' | 'touch' }>;

/**
 * The mixer of the session in front, as the surface has it: strips for eight of the tracks that are shown. Moves go
 * through the track's own controls. Their gesture ends as the hand leaves the fader, if that tells: else all moves of it in
 * a row are one step to undo.
 */
export class SurfaceMixer {
  /** Which of the shown tracks the first strip has. */
  #bank = 0;
  readonly #app: App;
  /** The faders that a hand is on, and what ends its gesture once it has moved them. */
  readonly #touched = new Map<number, (() => void) | null>();

  constructor(app: App) {
    this.#app = app;
  }

  perform(action: MixerAction): void {
    if (action.kind === 'touch') {
      this.#touched.get(action.strip)?.();
      if (action.on) this.#touched.set(action.strip, null);
      else this.#touched.delete(action.strip);
      return;
    }
    const session = activeSession(this.#app);
    if (!session) return;
    if (action.kind === 'bank') {
      this.#moveBank(session, action.delta);
      return;
    }
    const track = this.#trackFor(session, action);
    const { controls } = session;
    if (!track) return;
    if (action.kind === 'select') session.selectTrack(track.id);
    else if (action.kind === 'toggle') controls.toggle(track.id, action.key);
    else {
      const move = movedLevel(action, () => controls.value(track, 'pan'));
      const fader = action.kind === 'fader' ? action.strip : action.kind === 'master' ? mcuStrips : -1;
      const isTouched = this.#touched.has(fader);
      controls.set(track.id, ...move, isTouched ? 'input' : 'loose');
      if (isTouched) this.#touched.set(fader, () => controls.set(track.id, ...move, 'change'));
    }
  }

  /** What the surface should show now. Its faders stand where those on the screen do. */
  display(): SurfaceDisplay {
    const { engine, recording = false, loop } = this.#app;
    const session = activeSession(this.#app);
    const volume = (track: Track) => session?.controls.value(track, 'volume') ?? silentVolume;
    const strips = session ? this.#strips(session) : [];
    return {
      strips: strips.map((track) => ({
        ...track,
        select: track.id === session?.selectedTrack,
        volume: volume(track),
      })),
      masterVolume: session ? volume(session.state.master) : undefined,
      playing: engine.playing,
      recording,
      loop,
    };
  }

  #trackFor(session: SessionDocument, action: Exclude<MixerAction, { kind: 'bank' | 'touch' }>) {
    if ('strip' in action) return this.#strips(session)[action.strip];
    return action.kind === 'master' ? session.state.master : session.trackSelection;
  }

  /** The bank stays from one session to the next, which may have fewer tracks. */
  #strips(session: SessionDocument): Track[] {
    const tracks = shownTracks(session);
    if (this.#bank >= tracks.length) this.#bank = 0;
    return tracks.slice(this.#bank, this.#bank + mcuStrips);
  }

  #moveBank(session: SessionDocument, delta: number): void {
    const { length } = shownTracks(session);
    if (length === 0) return;
    this.#bank = Math.min(length - 1, Math.max(0, this.#bank + delta));
    const last = Math.min(length, this.#bank + mcuStrips);
    this.#app.setStatus(`Control surface: tracks ${this.#bank + 1}-${last}`);
  }
}

/** Where a fader or knob goes. Encoders turn the pan from where it is. */
function movedLevel(action: LevelAction, pan: () => number): [level: TrackLevel, value: number] {
  if (action.kind === 'pan') return ['pan', Math.min(100, Math.max(-100, pan() + action.delta))];
  if (action.kind === 'selectedPan') return ['pan', Math.round(action.value * 200 - 100)];
  return ['volume', Math.round(faderPositionToDb(action.value) * 10) / 10];
}

function shownTracks({ state }: SessionDocument): Track[] {
  return state.tracks.filter(({ hidden }) => !hidden);
}
