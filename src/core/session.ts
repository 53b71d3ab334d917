import type { RackSlot } from '../effects/rack/rack';
import type { App } from './app';
import type { AppDocument, DocumentFacts, EditorView } from './documents/document';
import type { TimelineState } from './documents/timeline-document';
import { getBeatSeconds } from './ui/time-format';

/** What the rooms before the multitrack editor know of its documents. */
export interface SessionDocument extends AppDocument {
  readonly kind: 'session';
  readonly state: SessionState;
  /** A track's id; empty when none is selected. */
  readonly selectedTrack: string;
  readonly selectedClips: ReadonlySet<string>;
  /** The audio behind the clips, by source id. */
  readonly pool: ReadonlyMap<string, SessionSource>;
  readonly controls?: TrackControls;
  /** Edits in a row with the same `coalesce` are one step until the gesture ends. */
  apply(label: string, state: SessionState, options?: { coalesce?: string }): boolean | Promise<boolean>;
  endGesture(): void;
  setAmp(amp: number): void;
  selectTrack(id: string): void;
}

export interface SessionSource {
  readonly channels: readonly { readonly length: number }[];
  /** The open audio document that this mirrors. */
  readonly docId?: string | null;
}

export interface SessionState extends TimelineState {
  readonly tempo: number;
  readonly beatsPerBar: number;
  readonly tracks: readonly SessionTrack[];
  readonly master: SessionTrack;
  readonly clips: readonly SessionClip[];
}

export type TrackSwitch = 'mute' | 'solo' | 'arm' | 'monitor';

/** In dB, and from -100 for the left to 100 for the right. */
export type TrackLevel = 'volume' | 'pan';

/**
 * The live faders, knobs and switches of a session's tracks. Whatever moves one goes through here, so that moves are
 * written into the track's automation while it is being recorded.
 */
export interface TrackControls {
  /** Where the control stands now, automation included. */
  value(track: SessionTrack, level: TrackLevel): number;
  /** Moves with the phase "input" belong to a gesture that still goes on. */
  set(track: string, level: TrackLevel, value: number, phase?: 'input' | 'change'): void;
  toggle(track: string, property: TrackSwitch): void;
}

export interface SessionTrack {
  readonly id: string;
  readonly name: string;
  readonly type: 'audio' | 'bus' | 'master';
  readonly mute: boolean;
  readonly solo: boolean;
  readonly arm: boolean;
  readonly monitor: boolean;
  readonly hidden: boolean;
  readonly minimized: boolean;
  /** In pixels, before the vertical zoom. */
  readonly height: number;
  readonly color: string;
  /** The track's effects. Empty slots keep their places. */
  readonly fx?: readonly (RackSlot | null)[];
  /** Absent: on. */
  readonly fxPower?: boolean;
  /** In dB, before and behind the effects. Absent: 0. */
  readonly fxIn?: number;
  readonly fxOut?: number;
  /** Share of the effects, 0 to 1. Absent: all of it. */
  readonly fxMix?: number;
}

export interface SessionClip {
  readonly id: string;
  readonly name?: string;
  /** The clip's place in the pool. */
  readonly sourceId: string;
  readonly start: number;
  readonly length: number;
  readonly fx?: readonly RackSlot[];
}

/** A session mixes in stereo and in float, and holds no samples of its own. */
export const sessionFacts: DocumentFacts = {
  icon: 'mode-multitrack',
  channels: 2,
  bitDepth: 32,
  format: 'Session',
  sampleType: '32-bit Mixing',
};

/** Where a loop over a whole session ends: with its last clip or, on wish, with that clip's bar. */
export function sessionLoopEnd(app: App, { length, sampleRate, state }: SessionDocument): number {
  const { prefs } = app;
  if (prefs.get('loopToLastClip') || length === 0) return length;
  const tempo = state.tempo || prefs.get('tempo');
  const beatsPerBar = state.beatsPerBar || prefs.get('beatsPerBar');
  const bar = getBeatSeconds({ ...app.timeOptions(), tempo }) * beatsPerBar * sampleRate;
  return bar > 0 ? Math.ceil(length / bar - 1e-9) * bar : length;
}

/** The multitrack editor's view. */
export interface SessionView extends EditorView {
  /** Of the track area, in pixels. */
  readonly height: number;
  setTrackHeight(track: string, height: number, options?: { minimize?: boolean }): void;
  revealTrack(track: string): void;
  setScroll(top: number): void;
}

export function isSession(document: AppDocument | null): document is SessionDocument {
  return document?.kind === 'session';
}

export function activeSession({ active }: App): SessionDocument | null {
  return isSession(active) ? active : null;
}

export function selectedTrack({ state, selectedTrack }: SessionDocument): SessionTrack | undefined {
  return [...state.tracks, state.master].find(({ id }) => id === selectedTrack);
}

/** The state with every track changed, the master included. */
export function mapTracks(state: SessionState, change: (track: SessionTrack) => SessionTrack): SessionState {
  return { ...state, tracks: state.tracks.map(change), master: change(state.master) };
}
