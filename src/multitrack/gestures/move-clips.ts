import { announce } from '../../core/ui/toast';
import { moveClips } from '../../session/edits/clips';
import { clipEnd, visibleAudioTracks } from '../../session/queries';
import type { SessionState } from '../../session/records';
import { nearestSnapTarget } from '../../timeline/snapping';
import type { MultitrackView } from '../view/multitrack-view';
import { EditGesture, hasModifier, isFine } from './gesture';
import type { ClipHit } from './hit-test';

/** Moves the selected clips in time and between tracks. With Alt, it moves copies of them. */
export class MoveClips extends EditGesture {
  readonly #ids: ReadonlySet<string>;
  readonly #pressedClip: string;
  readonly #initialRow: number;
  #lastRow: number;
  #offset = 0;
  #isCopy = false;

  constructor(view: MultitrackView, event: PointerEvent, { row, rect }: ClipHit) {
    super(view, event);
    this.#ids = new Set(view.doc.selectedClips);
    this.#pressedClip = rect.clip.id;
    this.#initialRow = this.#lastRow = this.#rowOf(row.track.id);
  }

  get label(): string {
    if (this.#isCopy) return 'Copy Clips';
    return this.#ids.size > 1 ? 'Move Clips' : 'Move Clip';
  }

  protected override edit(event: PointerEvent): SessionState {
    const { view, initialState } = this;
    const by = this.draggedFrames(event);
    const moving = initialState.clips.filter(({ id, locked }) => this.#ids.has(id) && !locked);
    if (moving.length === 0) return initialState;
    const pressed = moving.filter(({ id }) => id === this.#pressedClip);
    const edges = [...pressed, ...moving].flatMap((clip) => [clip.start + by, clipEnd(clip) + by]);
    const row = this.#rowOf(view.rowAt(view.pointIn(event).y)?.track.id);
    if (row >= 0) this.#lastRow = row;
    const { delta, at } = this.#snapsToInitialTime(event, by)
      ? { delta: -by, at: moving[0].start }
      : view.snapDelta(edges, { exclude: this.#ids, off: isFine(event) });
    view.snapLine = at;
    this.#isCopy = event.altKey;
    const earliest = Math.min(...moving.map(({ start }) => start));
    this.#offset = Math.max(-earliest, Math.round(by + delta));
    this.showStatus(`Move ${this.#offset < 0 ? '-' : '+'}${this.#formatDistance()}`);
    const options = { copy: this.#isCopy };
    // Each movement creates new copies, so their ids change until the edit is applied.
    return moveClips(initialState, this.#ids, this.#offset, this.#lastRow - this.#initialRow, options);
  }

  protected override placement({ clips }: SessionState) {
    if (!this.#isCopy) return undefined;
    return { clips: clips.slice(this.initialState.clips.length).map(({ id }) => id) };
  }

  protected override finish(event: PointerEvent): void {
    const { previewState } = this.view.doc;
    super.finish(event);
    if (previewState)
      announce(`${this.label} ${this.#offset < 0 ? 'left' : 'right'} by ${this.#formatDistance()}`);
  }

  protected override click(event: PointerEvent): void {
    if (!hasModifier(event)) this.view.doc.selectClips([this.#pressedClip]);
  }

  /** Whether clips that are dragged to another track snap to their original time, to stay in sync. */
  #snapsToInitialTime(event: PointerEvent, by: number): boolean {
    const { app, fpp } = this.view;
    const snaps = app.prefs.get('snapping') && !isFine(event) && this.#lastRow !== this.#initialRow;
    return snaps && nearestSnapTarget(by, [0], fpp) === 0;
  }

  #formatDistance(): string {
    return this.view.app.formatLength(Math.abs(this.#offset), this.view.doc.sampleRate);
  }

  #rowOf(track: string | undefined): number {
    return visibleAudioTracks(this.initialState).findIndex(({ id }) => id === track);
  }
}
