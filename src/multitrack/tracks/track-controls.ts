import type { App } from '../../core/app';
import type { SessionDocument } from '../../session/document';
import { setTrackAutomation } from '../../session/edits/envelopes';
import { updateTrack } from '../../session/edits/tracks';
import { envelopeValueAt } from '../../session/graph/levels';
import { allTracks, findTrack } from '../../session/queries';
import type { AutomationMode, SessionState, Track, TrackParameter } from '../../session/records';
import type { MovePhase, TrackControls, TrackSwitch } from '../../session/track-controls';
import { AutomationPass } from './automation-pass';

/** The modes in which movements during playback are recorded as automation. */
const automationWriteModes: ReadonlySet<AutomationMode> = new Set(['write', 'latch', 'touch']);
/** A manually set point replaces all points within this distance. */
const replacedSeconds = 0.005;

const switchNames: Record<TrackSwitch, string> = {
  mute: 'Mute',
  solo: 'Solo',
  arm: 'Record Arm',
  monitor: 'Monitor Input',
  fxPower: 'Effects Power',
  invert: 'Invert Polarity',
};

/**
 * The faders and switches of a session. A movement changes the track itself, a point of its automation, or the
 * recorded automation pass.
 */
export class LiveTrackControls implements TrackControls {
  readonly #app: App;
  readonly #doc: SessionDocument;
  /** In the order of their start. */
  #passes: AutomationPass[] = [];
  #hasBegun = false;
  /** The controls that have changed automation during playback and weren't released since. */
  readonly #heldControls = new Set<string>();
  /** Jumps in the mix that aren't audible yet, because of the output latency. */
  #pendingJumps: { readonly from: number; readonly to: number }[] = [];

  constructor(app: App, doc: SessionDocument) {
    this.#app = app;
    this.#doc = doc;
  }

  get playing(): boolean {
    return this.#app.transport.plays(this.#doc);
  }

  value(track: Track, param: TrackParameter, frame = this.#playhead): number {
    const override = this.#doc.overrides.get(track.id)?.[param];
    if (override !== undefined) return override;
    const lane = track.automation[param];
    return this.automated(track, param) ? envelopeValueAt(lane, param, frame) : track[param];
  }

  automated({ mode, automation }: Track, param: TrackParameter): boolean {
    return mode !== 'off' && automation[param].length > 0;
  }

  set(trackId: string, param: TrackParameter, value: number, phase: MovePhase = 'change'): void {
    const doc = this.#doc;
    const track = findTrack(doc.state, trackId);
    if (!track) return;
    const writes = this.playing && automationWriteModes.has(track.mode);
    if (this.#outlastsPlayback(`${param}:${trackId}`, phase, writes || this.automated(track, param))) {
      // Moves the control back to its automated value.
      doc.emit('change', { kind: 'automation' });
      return;
    }
    if (writes) {
      this.#record(track, param, value, phase);
      return;
    }
    const name = param === 'pan' ? 'Pan' : 'Volume';
    if (this.automated(track, param)) {
      const t = Math.round(this.#playhead);
      const replacedFrames = Math.round(doc.sampleRate * replacedSeconds);
      const others = track.automation[param].filter((point) => Math.abs(point.t - t) > replacedFrames);
      const lane = [...others, { t, v: value }].sort((a, b) => a.t - b.t);
      doc.apply(`${name} Automation`, setTrackAutomation(doc.state, trackId, param, lane), {
        coalesce: `auto:${trackId}:${param}`,
      });
    } else {
      doc.changeTrack(`Track ${name}`, trackId, { [param]: value }, { coalesce: `${param}:${trackId}` });
    }
    if (phase === 'change') doc.endGesture();
  }

  release(trackId: string, param: TrackParameter): void {
    this.#heldControls.delete(`${param}:${trackId}`);
    const track = findTrack(this.#doc.state, trackId);
    if (track && this.#passOf(track, param)) this.#record(track, param, this.value(track, param), 'change');
    this.#doc.endGesture();
  }

  toggle(trackId: string, property: TrackSwitch, on?: boolean): void {
    const doc = this.#doc;
    const track = findTrack(doc.state, trackId);
    if (!track) return;
    const next = on ?? !track[property];
    let state = updateTrack(doc.state, trackId, { [property]: next });
    if (property === 'solo' && next && this.#app.prefs.get('soloExclusive')) {
      state = clearOtherSolos(state, trackId);
    }
    doc.endGesture();
    doc.apply(`${switchNames[property]} ${next ? 'On' : 'Off'}`, state);
  }

  begin(): void {
    if (!this.playing || this.#hasBegun) return;
    this.#hasBegun = true;
    this.#heldControls.clear();
    for (const track of allTracks(this.#doc.state)) {
      if (track.mode !== 'write') continue;
      for (const param of automatableParams(track))
        this.#record(track, param, this.value(track, param), 'input');
    }
  }

  jump(from: number, to: number): void {
    if (this.#hasBegun) this.#pendingJumps.push({ from: Math.round(from), to: Math.round(to) });
    this.applyJumps();
  }

  applyJumps(): void {
    const frame = this.#app.engine.position;
    // The mix is ahead of the output by its latency. Controls follow the audible position.
    while (this.#pendingJumps.length > 0) {
      const [{ from, to }] = this.#pendingJumps;
      if (Math.abs(frame - to) > Math.abs(frame - from)) break;
      for (const pass of this.#passes) pass.jump(from, to);
      this.#pendingJumps.shift();
    }
  }

  commit(end = this.#doc.cursor): void {
    this.#hasBegun = false;
    this.applyJumps();
    this.#pendingJumps = [];
    const passes = this.#passes;
    if (passes.length === 0) return;
    this.#passes = [];
    this.#doc.overrides = new Map();
    const written = passes.reduce((state, pass) => {
      const { trackId, param } = pass;
      const track = findTrack(state, trackId);
      if (!track) return state;
      const lane = pass.write(track.automation[param], Math.round(end), track[param]);
      return setTrackAutomation(state, trackId, param, lane);
    }, this.#doc.state);
    this.#doc.apply('Write Automation', written);
    this.#doc.emit('change', { kind: 'automation' });
  }

  /**
   * Whether a gesture changed automation during playback, and playback has stopped since. The playhead has usually
   * returned to the start by then, and the user did not mean to change anything there.
   */
  #outlastsPlayback(control: string, phase: MovePhase, automated: boolean): boolean {
    const outlastsPlayback = !this.playing && this.#heldControls.has(control);
    if (phase === 'change') this.#heldControls.delete(control);
    else if (this.playing && automated) this.#heldControls.add(control);
    return outlastsPlayback;
  }

  get #playhead(): number {
    return this.#app.transport.playheadOf(this.#doc);
  }

  /** The current automation pass of a control. */
  #passOf({ id }: Track, param: TrackParameter): AutomationPass | undefined {
    return this.#passes.find((pass) => !pass.released && pass.trackId === id && pass.param === param);
  }

  #record(track: Track, param: TrackParameter, value: number, phase: MovePhase): void {
    this.applyJumps();
    const doc = this.#doc;
    const frame = Math.round(this.#playhead);
    let pass = this.#passOf(track, param);
    if (pass) pass.move(frame, value);
    else this.#passes.push((pass = new AutomationPass(track.id, param, doc.sampleRate, frame, value)));
    const overrides = new Map(doc.overrides);
    const trackOverrides = { ...overrides.get(track.id), [param]: value };
    if (phase === 'change' && track.mode === 'touch') {
      // The existing automation takes over. The next touch starts a new pass.
      pass.released = true;
      delete trackOverrides[param];
    }
    overrides.set(track.id, trackOverrides);
    doc.overrides = overrides;
    doc.emit('change', { kind: 'automation' });
  }
}

function automatableParams({ type }: Track): TrackParameter[] {
  return type === 'master' ? ['volume'] : ['volume', 'pan'];
}

function clearOtherSolos(state: SessionState, trackId: string): SessionState {
  const others = state.tracks.filter(({ id, solo }) => solo && id !== trackId);
  return others.reduce((next, { id }) => updateTrack(next, id, { solo: false }), state);
}
