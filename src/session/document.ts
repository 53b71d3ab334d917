import type { DocumentFacts, DocumentSelection, DocumentSource } from '../core/documents/document';
import type { EditPlacement, SilentOptions } from '../core/documents/timeline-document';
import { WeakMemo } from '../core/weak-memo';
import { regenerateDucking } from './assistant/ducking';
import { updateClips } from './edits/clips';
import { areCovered, bringClipsToFront } from './edits/groups';
import { updateTrack } from './edits/tracks';
import { withChanges } from './edits/with-changes';
import { PooledDocument } from './pooled-document';
import { allTracks, clipEnd, expandGroups, findClip, findTrack, sessionContentEnd } from './queries';
import {
  type Clip,
  createSessionState,
  type NewSession,
  type SessionState,
  type Track,
  type TrackLevel,
} from './records';
import type { LevelOverrides, TrackControls } from './track-controls';

/** A selection also says which tracks it runs over. */
export interface SessionSelection extends DocumentSelection {
  readonly tracks: readonly string[];
}

export interface SessionPlacement extends EditPlacement {
  selection?: { start: number; end: number; tracks?: readonly string[] };
  /** Edits in a row with the same key are one step, until the gesture ends. */
  coalesce?: string;
  /** Ids of the clips to select. */
  clips?: Iterable<string>;
  /** Id of the track to select. */
  track?: string | null;
}

/** Points of one envelope, by their places in it. */
export interface KeySelection {
  /** A clip or a track. */
  readonly owner: string;
  readonly param: TrackLevel;
  readonly indices: ReadonlySet<number>;
}

export interface SessionDocumentOptions extends NewSession {
  name?: string;
  source?: DocumentSource;
  /** What it begins with, in place of a new session. */
  state?: SessionState;
}

let documentCount = 0;

/** One open session: its steps, and what is selected in it. Being a `PooledDocument`, it has its clips' audio. */
export class SessionDocument extends PooledDocument<SessionPlacement> {
  readonly id = `s${++documentCount}`;
  readonly kind = 'session';
  declare selection: SessionSelection;
  selectedClips: ReadonlySet<string> = new Set();
  /** A track or the master. */
  selectedTrack: string | null;
  selectedKeys: KeySelection | null = null;
  /** Shown in place of the current state while a gesture goes on. */
  previewState: SessionState | null = null;
  /** Selecting a clip leaves the rest of its group alone. */
  groupsSuspended = false;
  /** The clip that was asked for last. */
  focusClipId: string | null = null;
  /** The App gives them to every session that it takes in. */
  declare controls: TrackControls;
  overrides: LevelOverrides = new Map();
  /** How far a recording has come, which has no clips until it ends. In frames. */
  recordedTo = 0;
  /** What the next edit of the gesture has to bring along to join its step, and where that step stands. */
  #coalescing: { key: string; index: number } | null = null;
  readonly #selection = new WeakMemo<readonly Clip[], readonly Clip[]>();

  constructor({ name = 'Untitled Session.qvsx', source, state, ...session }: SessionDocumentOptions = {}) {
    super({ name, source, state: state ?? createSessionState(session), firstStep: 'New Session' });
    this.selection = { start: 0, end: 0, channels: [true, true], tracks: [] };
    this.selectedTrack = this.state.tracks[0]?.id ?? null;
    this.setView(0, this.fullViewLength, { silent: true });
  }

  /** A session mixes in float and holds no samples of its own. */
  get facts(): DocumentFacts {
    return {
      icon: 'mode-multitrack',
      channels: this.state.master.channels,
      bitDepth: 32,
      format: 'Session',
      sampleType: '32-bit Mixing',
    };
  }

  /** What is to be seen: the preview of a gesture, else the current state. */
  get viewState(): SessionState {
    return this.previewState ?? this.state;
  }

  get length(): number {
    return sessionContentEnd(this.state);
  }

  /** A picture is watched to its end, and in an empty session the metronome beats as long as there is room. */
  get playedLength(): number {
    return endWithVideo(this) || this.extent;
  }

  /** Room to work in behind the last clip. */
  override get extent(): number {
    const { sampleRate, recordedTo } = this;
    const end = Math.max(endWithVideo(this), recordedTo);
    return Math.max(end + 30 * sampleRate, 60 * sampleRate);
  }

  override get fullViewLength(): number {
    return Math.min(this.extent, Math.max(1.05 * endWithVideo(this), 30 * this.sampleRate));
  }

  /** By their start. Kept, since a menu that opens asks for it with each of its rows. */
  get clipSelection(): readonly Clip[] {
    const { selectedClips } = this;
    const { clips } = this.state;
    return this.#selection.get(clips, [selectedClips], () =>
      clips.filter(({ id }) => selectedClips.has(id)).sort((a, b) => a.start - b.start),
    );
  }

  override apply(
    label: string,
    state: SessionState,
    placement?: SessionPlacement,
  ): boolean | Promise<boolean> {
    const applied = super.apply(label, state, placement);
    if (applied === false) this.preview(null);
    return applied;
  }

  /** Shows a state without recording it. The current one, or null, ends that. */
  preview(state: SessionState | null): void {
    const shown = state === this.state ? null : state;
    if (shown === this.previewState) return;
    this.previewState = shown;
    this.emit('change', { kind: 'preview' });
  }

  /** Changes what is no step to undo, such as the height of a track, in every step. */
  amendView(change: (state: SessionState) => SessionState): void {
    const changed = change(this.state);
    if (changed !== this.state) this.history.amendAll(changed, change);
  }

  /** Changes a track, or the master, as a step. */
  changeTrack(label: string, id: string, patch: Partial<Track>, placement?: SessionPlacement): void {
    this.apply(label, updateTrack(this.state, id, patch), placement);
  }

  /** Changes clips as one step. */
  changeClips(
    label: string,
    ids: Iterable<string>,
    patch: Partial<Clip>,
    placement?: SessionPlacement,
  ): void {
    this.apply(label, updateClips(this.state, ids, patch), placement);
  }

  /** The next edit is a step of its own. */
  endGesture(): void {
    this.#coalescing = null;
  }

  override setSelection(
    a: number,
    b: number,
    { tracks, silent }: SilentOptions & { tracks?: readonly string[] } = {},
  ): void {
    if (tracks) this.selection = { ...this.selection, tracks };
    super.setSelection(a, b, { silent });
  }

  /** Groups are selected as a whole. With "toggle", clips that are all selected are not any more. */
  selectClips(ids: Iterable<string>, mode: 'set' | 'add' | 'toggle' = 'set'): void {
    const { selectedClips, state } = this;
    const clips = this.groupsSuspended ? [...new Set(ids)] : expandGroups(state, ids);
    if (clips.length > 0) this.focusClipId = clips[0];
    const deselects = mode === 'toggle' && clips.every((id) => selectedClips.has(id));
    const chosen = new Set(mode === 'set' ? [] : selectedClips);
    for (const id of clips) {
      if (deselects) chosen.delete(id);
      else chosen.add(id);
    }
    this.selectedClips = chosen;
    this.selectedTrack = findClip(state, clips[0])?.trackId ?? this.selectedTrack;
    this.selectedKeys = null;
    this.emit('change', { kind: 'clip-selection' });
  }

  selectTrack(id: string): void {
    if (id === this.selectedTrack || !findTrack(this.state, id)) return;
    this.selectedTrack = id;
    this.emit('change', { kind: 'clip-selection' });
  }

  /** The selected track, or the master. */
  get trackSelection(): Track | null {
    return findTrack(this.state, this.selectedTrack);
  }

  /**
   * Puts covered clips on top, in every step: what one looks at is nothing to undo, nor to save. False when none of
   * them was covered.
   */
  raiseClips(ids: Iterable<string>): boolean {
    const listed = expandGroups(this.state, ids);
    if (!areCovered(this.state, listed)) return false;
    const raised = new Map(
      this.history.entries.map(({ state }) => [state, bringClipsToFront(state, listed)]),
    );
    if (this.savedState) this.savedState = raised.get(this.savedState) ?? this.savedState;
    this.history.amendAll(raised.get(this.state)!, (state) => raised.get(state)!);
    return true;
  }

  /** Keeps its view when it gets longer or shorter. */
  override clampView(): void {
    this.setView(this.view.start, this.view.end, { silent: true });
    this.setSelection(this.selection.start, this.selection.end, { silent: true });
    this.setCursor(this.cursor, { silent: true });
  }

  protected override get ampRange(): [least: number, most: number] {
    return [0.3, 4];
  }

  protected override onStateChange(before: SessionState): void {
    this.previewState = null;
    if (this.#coalescing?.index !== this.history.index) this.#coalescing = null;
    const { clips, tracks } = this.state;
    if (this.selectedClips.size > 0) {
      const existing = new Set(clips.map(({ id }) => id));
      this.selectedClips = reuseSet(
        this.selectedClips,
        [...this.selectedClips].filter((id) => existing.has(id)),
      );
    }
    if (!this.trackSelection) this.selectedTrack = tracks[0]?.id ?? null;
    super.onStateChange(before);
  }

  protected override get currentPlacement(): SessionPlacement {
    const { selectedClips: clips, selectedTrack: track } = this;
    return { ...super.currentPlacement, clips, track };
  }

  protected override changedPlacementKeys(
    selected: SessionPlacement,
    before: SessionState,
  ): (keyof SessionPlacement)[] {
    const parts = super.changedPlacementKeys(selected, before);
    if (selected.clips !== this.selectedClips) parts.push('clips');
    if (selected.track !== this.selectedTrack) parts.push('track');
    return parts;
  }

  protected override addStep(label: string, state: SessionState, { coalesce }: SessionPlacement = {}): void {
    const { history } = this;
    const joins = coalesce && coalesce === this.#coalescing?.key && history.index > 0;
    const last = joins ? history.index - 1 : history.index;
    const { state: before } = history.entries[last];
    const ducked = regenerateDucking(before, state);
    const isReverted = joins && isSameMix(before, ducked);
    if (isReverted) {
      // Who moves a control back to where it was has changed nothing.
      history.goTo(last);
      history.dropRedo();
    } else if (joins) history.amend(ducked);
    else history.push(label, ducked);
    this.#coalescing = coalesce && !isReverted ? { key: coalesce, index: history.index } : null;
  }

  protected override applyPlacement(placement: SessionPlacement = {}): void {
    super.applyPlacement(placement);
    const { clips, track } = placement;
    if (clips) this.selectedClips = reuseSet(this.selectedClips, clips);
    if (track !== undefined) this.selectedTrack = track;
  }
}

/** Whether all values are the same, of the tracks too. */
function isSameMix(a: SessionState, b: SessionState): boolean {
  const [tracks, others] = [allTracks(a), allTracks(b)];
  return (
    withChanges(a, { ...b, tracks: a.tracks, master: a.master }) === a &&
    tracks.length === others.length &&
    tracks.every((track, i) => withChanges(track, others[i]) === track)
  );
}

/** The ids as a set: the one that there is, as long as it has no others. */
function reuseSet(set: ReadonlySet<string>, ids: Iterable<string>): ReadonlySet<string> {
  const next = new Set(ids);
  return next.size === set.size && [...next].every((id) => set.has(id)) ? set : next;
}

function endWithVideo({ length, state: { video } }: SessionDocument): number {
  return Math.max(length, video ? clipEnd(video) : 0);
}
