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
  type TrackParameter,
} from './records';
import type { ParameterOverrides, TrackControls } from './track-controls';

/** A time selection on some tracks. */
export interface SessionSelection extends DocumentSelection {
  readonly tracks: readonly string[];
}

export interface SessionPlacement extends EditPlacement {
  selection?: { start: number; end: number; tracks?: readonly string[] };
  /** Successive edits with the same key are merged into one undo step, until the gesture ends. */
  coalesce?: string;
  /** Ids of the clips to select. */
  clips?: Iterable<string>;
  /** Id of the track to select. */
  track?: string | null;
}

/** Selected points of an envelope. */
export interface KeySelection {
  /** The id of a clip or a track. */
  readonly owner: string;
  readonly param: TrackParameter;
  readonly indices: ReadonlySet<number>;
}

export interface SessionDocumentOptions extends NewSession {
  name?: string;
  source?: DocumentSource;
  /** The first state. Absent: an empty session. */
  state?: SessionState;
}

let documentCount = 0;

/** An open session: its history, selection and view. `PooledDocument` adds the audio of its clips. */
export class SessionDocument extends PooledDocument<SessionPlacement> {
  readonly id = `s${++documentCount}`;
  readonly kind = 'session';
  declare selection: SessionSelection;
  selectedClips: ReadonlySet<string> = new Set();
  /** A track or the master. */
  selectedTrack: string | null;
  selectedKeys: KeySelection | null = null;
  /** Displayed instead of the current state during a gesture. */
  previewState: SessionState | null = null;
  /** Whether clips are selected without their groups. */
  groupsSuspended = false;
  /** The clip that was selected last. */
  focusClipId: string | null = null;
  /** Set by the App when the session is added. */
  declare controls: TrackControls;
  overrides: ParameterOverrides = new Map();
  /** The current end of a recording in progress, in frames. Its clips are added when it ends. */
  recordedTo = 0;
  /** The key of the undo step that further edits are merged into, and its index in the history. */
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

  /** The displayed state: the preview of a gesture, or else the current state. */
  get viewState(): SessionState {
    return this.previewState ?? this.state;
  }

  get length(): number {
    return sessionContentEnd(this.state);
  }

  /**
   * Up to the end of the clips, the markers and the video. In an empty session, the metronome plays for its whole
   * extent.
   */
  get playedLength(): number {
    return contentEndWithVideo(this) || this.extent;
  }

  /** Includes free space after the last clip. */
  override get extent(): number {
    const { sampleRate, recordedTo } = this;
    const end = Math.max(contentEndWithVideo(this), recordedTo);
    return Math.max(end + 30 * sampleRate, 60 * sampleRate);
  }

  override get fullViewLength(): number {
    return Math.min(this.extent, Math.max(1.05 * contentEndWithVideo(this), 30 * this.sampleRate));
  }

  /** Sorted by start. Cached, since each row of a menu reads it. */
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

  /** Displays a state without adding it to the history. Null or the current state ends the preview. */
  preview(state: SessionState | null): void {
    const shown = state === this.state ? null : state;
    if (shown === this.previewState) return;
    this.previewState = shown;
    this.emit('change', { kind: 'preview' });
  }

  /** Changes all undo steps at once, for what can't be undone, such as the height of a track. */
  amendView(change: (state: SessionState) => SessionState): void {
    const changed = change(this.state);
    if (changed !== this.state) this.history.amendAll(changed, change);
  }

  /** Changes a track or the master, as one undo step. */
  changeTrack(label: string, id: string, patch: Partial<Track>, placement?: SessionPlacement): void {
    this.apply(label, updateTrack(this.state, id, patch), placement);
  }

  /** Changes clips, as one undo step. */
  changeClips(
    label: string,
    ids: Iterable<string>,
    patch: Partial<Clip>,
    placement?: SessionPlacement,
  ): void {
    this.apply(label, updateClips(this.state, ids, patch), placement);
  }

  /** Stops merging edits into one undo step. */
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

  /** Selects clips with their groups. "toggle" deselects them if all are selected. */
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
   * Brings covered clips to the front after a click. This can silence others, such as a take within a clip, so it can be
   * undone. Successive clicks are one undo step. After Undo, this does nothing, since a click must not drop the redo
   * steps.
   */
  raiseClips(ids: Iterable<string>): void {
    const listed = expandGroups(this.state, ids);
    if (this.history.canRedo || !areCovered(this.state, listed)) return;
    this.apply('Bring to Front', bringClipsToFront(this.state, listed), { coalesce: 'raise' });
  }

  /** Keeps the view when the length changes. */
  override clampView(): void {
    this.setView(this.view.start, this.view.end, { silent: true });
    this.setSelection(this.selection.start, this.selection.end, { silent: true });
    this.setCursor(this.cursor, { silent: true });
  }

  protected override get ampRange(): [min: number, max: number] {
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
      // A control that was moved back to its first value leaves no undo step.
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

/** Whether two states are equal, including the fields of their tracks. */
function isSameMix(a: SessionState, b: SessionState): boolean {
  const [tracks, others] = [allTracks(a), allTracks(b)];
  return (
    withChanges(a, { ...b, tracks: a.tracks, master: a.master }) === a &&
    tracks.length === others.length &&
    tracks.every((track, i) => withChanges(track, others[i]) === track)
  );
}

/** Returns the same set if it has the same ids. */
function reuseSet(set: ReadonlySet<string>, ids: Iterable<string>): ReadonlySet<string> {
  const next = new Set(ids);
  return next.size === set.size && [...next].every((id) => set.has(id)) ? set : next;
}

function contentEndWithVideo({ length, state: { video } }: SessionDocument): number {
  return Math.max(length, video ? clipEnd(video) : 0);
}
