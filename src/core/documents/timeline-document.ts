import { UserError } from '../command';
import { Emitter } from '../emitter';
import type {
  AppDocument,
  DocumentEvents,
  DocumentFacts,
  DocumentSelection,
  DocumentSource,
  DocumentView,
} from './document';
import { History } from './history';
import { markerPrefs } from './marker-prefs';
import { type Marker, onlyMarkersChanged, rebaseMarkerChange } from './markers';

/** The minimum length of a view, in frames. */
export const minViewFrames = 16;

/**
 * The common part of the states of timeline documents. States are immutable: an edit copies the record and replaces
 * only what it changes. Undo, dirty checks and caches compare by identity.
 */
export interface TimelineState {
  readonly sampleRate: number;
  readonly markers: readonly Marker[];
}

/** An edit before it is recorded as a step. */
export interface ProposedEdit<State> {
  readonly label: string;
  readonly before: State;
  readonly after: State;
}

/**
 * Changes or rejects the edits of a document before they are recorded, for example to confine them to a frequency
 * selection. Returns the state to record, or null to reject the edit, after a notice that says why. Only edits that
 * need processing may return a promise; for others, such as markers, a filter returns at once.
 */
export type EditFilter<State> = (edit: ProposedEdit<State>) => State | null | Promise<State | null>;

/** The selection and the cursor after an edit. */
export interface EditPlacement {
  selection?: DocumentSelection;
  cursor?: number;
}

/** Options of setters. `silent` sends no event, for changes that are part of a larger one. */
export interface SilentOptions {
  silent?: boolean;
}

export interface TimelineDocumentOptions<State> {
  name: string;
  state: State;
  source?: DocumentSource;
  /** The label of the first history entry. */
  firstStep?: string;
}

/**
 * A document with a timeline: its history, markers, selection, cursor and view. Audio files and sessions extend it.
 * Positions are whole frames; only the view may start and end between frames.
 */
export abstract class TimelineDocument<
    State extends TimelineState,
    Placement extends EditPlacement = EditPlacement,
  >
  extends Emitter<DocumentEvents>
  implements AppDocument
{
  abstract readonly id: string;
  abstract readonly kind: string;
  abstract readonly facts: DocumentFacts;
  name: string;
  source: DocumentSource;
  readonly history: History<State, Placement>;
  /** The state that was saved last. Null: never saved, such as a recovered file. */
  savedState: State | null;
  /** The time of the last save since the document was opened, as of `performance.now()`. 0: none. */
  savedAt = 0;
  /** Whether the file with the saved state was deleted. */
  isFileMissing = false;
  saving?: Promise<boolean>;
  pendingEdit?: Promise<unknown>;
  view: Required<DocumentView> = { start: 0, end: 0, amp: 1 };
  selection: DocumentSelection = { start: 0, end: 0 };
  cursor = 0;
  /** Whether the view shows the whole document. If so, it still does when the length changes. */
  #showsAll = true;
  /** The state at the last change event. */
  #lastEmitted: State;
  /** Filters that every edit passes in this order before it is recorded. */
  readonly filters: EditFilter<State>[] = [];
  readonly #pendingWork = new Set<Promise<unknown>>();

  constructor({ name, state, source = { type: 'new' }, firstStep }: TimelineDocumentOptions<State>) {
    super();
    this.name = name;
    this.source = source;
    this.history = new History(state, { label: firstStep });
    this.savedState = state;
    this.#lastEmitted = state;
    this.setView(0, Number.POSITIVE_INFINITY, { silent: true });
    this.history.on('change', (_, selected) => {
      const before = this.#lastEmitted;
      this.#lastEmitted = this.state;
      this.applyPlacement(selected);
      this.onStateChange(before);
      this.emit('change', { kind: 'history', before });
      if (selected?.selection) this.emit('change', { kind: 'selection' });
    });
  }

  /** In frames. */
  abstract get length(): number;

  get state(): State {
    return this.history.state;
  }

  get sampleRate(): number {
    return this.state.sampleRate;
  }

  /** In seconds. */
  get duration(): number {
    return this.length / this.sampleRate;
  }

  /** The end of selection, cursor and view. */
  get extent(): number {
    return this.length;
  }

  get fullViewLength(): number {
    return Math.max(this.length, this.sampleRate);
  }

  /**
   * Whether the current state is another one than the saved one. Undo to the saved state resets it, unless the file was
   * deleted.
   */
  get dirty(): boolean {
    return this.isFileMissing || this.state !== this.savedState;
  }

  get hasUnsavedChanges(): boolean {
    return this.dirty || this.pendingWork.length > 0;
  }

  get hasSelection(): boolean {
    return this.selection.end > this.selection.start;
  }

  /** The selection, or the whole document if nothing is selected. */
  editRange(): [start: number, end: number] {
    return this.hasSelection ? [this.selection.start, this.selection.end] : [0, this.length];
  }

  /**
   * Records an edit as a step after it has passed the filters. False: there is nothing to record. Returns a promise
   * only if a filter does. Rejects if the document has changed meanwhile, so that no other edit is overwritten.
   */
  apply(label: string, state: State, placement?: Placement): boolean | Promise<boolean> {
    const before = this.state;
    const filtered = this.filters.reduce<State | null | Promise<State | null>>(
      (proposed, filter) =>
        chainMaybePromise(proposed, (after) =>
          after && after !== before ? filter({ label, before, after }) : after,
        ),
      state,
    );
    return chainMaybePromise(filtered, (after) => {
      if (!after || after === before) return false;
      if (this.state !== before) throw conflictError(label);
      return this.record(label, after, placement);
    });
  }

  /**
   * Records an edit that was computed from `before`. Throws if the document has changed since, so that no other edit is
   * overwritten.
   */
  applyIfUnchanged(
    before: State,
    label: string,
    state: State,
    placement?: Placement,
  ): boolean | Promise<boolean> {
    if (this.state !== before) throw conflictError(label);
    return this.apply(label, state, placement);
  }

  /** Records a step without the filters: for recorded audio, and for edits that are confined already. */
  record(label: string, state: State, placement?: Placement): boolean {
    const before = this.state;
    if (state === before) return false;
    if (!markerPrefs.undo && onlyMarkersChanged(before, state)) {
      this.history.amendAll(state, rebaseMarkerChange(before.markers, state.markers));
      this.applyPlacement(placement);
    } else {
      const previous = this.currentPlacement;
      this.addStep(label, state, placement);
      this.applyPlacement(placement);
      this.#recordSelection(previous, before);
    }
    this.emit('change', { kind: 'edit', label, before });
    return true;
  }

  /** Registers asynchronous work that will change the audio. `whenSettled` waits for it. */
  addPendingWork(work: Promise<unknown>): void {
    const pending = work
      .catch((error) => console.error(`[${this.kind}]`, error))
      .finally(() => this.#pendingWork.delete(pending));
    this.#pendingWork.add(pending);
  }

  /** Asynchronous work that will change the audio. */
  get pendingWork(): readonly Promise<unknown>[] {
    return this.pendingEdit ? [...this.#pendingWork, this.pendingEdit] : [...this.#pendingWork];
  }

  /** Resolves when no pending work is left. Await this before audio is written to a file. */
  async whenSettled(): Promise<void> {
    for (let work = this.pendingWork; work.length > 0; work = this.pendingWork)
      await Promise.allSettled(work);
  }

  /**
   * Marks a state as saved. If it is no longer the current one, the document stays dirty. Null: no file contains any of
   * its states.
   */
  markSaved(state: State | null = this.state): void {
    this.savedState = state;
    if (state) this.savedAt = performance.now();
    this.isFileMissing = false;
    this.emit('change', { kind: 'saved' });
  }

  /** Marks all states as unsaved. The saved one stays in memory, since discarded edits are reverted to it. */
  markFileMissing(): void {
    this.isFileMissing = true;
    this.emit('change', { kind: 'saved' });
  }

  rename(name: string): void {
    this.name = name;
    this.emit('change', { kind: 'rename' });
  }

  setSelection(a: number, b: number, { silent }: SilentOptions = {}): void {
    this.selection = {
      ...this.selection,
      start: this.#clampFrame(Math.min(a, b)),
      end: this.#clampFrame(Math.max(a, b)),
    };
    if (!silent) this.emit('change', { kind: 'selection' });
  }

  setCursor(frame: number, { silent }: SilentOptions = {}): void {
    this.cursor = this.#clampFrame(frame);
    if (!silent) this.emit('change', { kind: 'cursor' });
  }

  /**
   * Sets the visible frames, clamped to the document. A view has at least `minViewFrames`, and at most the whole
   * document or one second.
   */
  setView(start: number, end: number, { silent }: SilentOptions = {}): void {
    const extent = Math.max(1, this.extent);
    const span = Math.min(Math.max(minViewFrames, end - start), Math.max(extent, this.sampleRate));
    const from = Math.min(Math.max(0, start), Math.max(0, extent - span));
    this.view = { start: from, end: from + span, amp: this.view.amp };
    this.#showsAll = from === 0 && this.view.end === this.fullViewLength;
    if (!silent) this.emit('change', { kind: 'view' });
  }

  setAmp(amp: number): void {
    const [min, max] = this.ampRange;
    this.view = { ...this.view, amp: Math.min(max, Math.max(min, amp)) };
    this.emit('change', { kind: 'view' });
  }

  /** Clamps view, selection and cursor after the length has changed. */
  clampView(): void {
    const { start, end } = this.#showsAll ? { start: 0, end: this.fullViewLength } : this.view;
    this.setView(start, end, { silent: true });
    this.setSelection(this.selection.start, this.selection.end, { silent: true });
    this.setCursor(this.cursor, { silent: true });
  }

  /** The limits of the vertical zoom. */
  protected get ampRange(): [min: number, max: number] {
    return [0.05, 1000];
  }

  /** The current selection and cursor, as a placement that restores them. */
  protected get currentPlacement(): Placement {
    const { selection, cursor } = this;
    return { selection, cursor } as Placement;
  }

  /** The keys of a placement that a step has changed. Selection and cursor are restored together. */
  protected changedPlacementKeys({ selection, cursor }: Placement, _before: State): (keyof Placement)[] {
    const { start, end } = this.selection;
    const isSame = start === selection?.start && end === selection.end && cursor === this.cursor;
    return isSame ? [] : ['selection', 'cursor'];
  }

  /** Stores the selection before and after the current step, for undo and redo. `state` is the state before. */
  #recordSelection(before: Placement, state: State): void {
    const parts = this.changedPlacementKeys(before, state);
    if (parts.length === 0) return;
    const after = this.currentPlacement;
    const changed = { before: {} as Placement, after: {} as Placement };
    for (const part of parts) {
      changed.before[part] = before[part];
      changed.after[part] = after[part];
    }
    this.history.recordSelection(changed);
  }

  /** Updates everything that depends on the state. Called after every change of the current state. */
  protected onStateChange(_before: State): void {
    this.clampView();
  }

  protected addStep(label: string, state: State, _placement?: Placement): void {
    this.history.push(label, state);
  }

  /** Sets the selection and the cursor of an edit without events, since that of the edit follows. */
  protected applyPlacement({ selection, cursor }: EditPlacement = {}): void {
    // The selection of a session also contains its tracks.
    if (selection) this.setSelection(selection.start, selection.end, { ...selection, silent: true });
    if (cursor !== undefined) this.setCursor(cursor, { silent: true });
  }

  #clampFrame(frame: number): number {
    return Math.min(this.extent, Math.max(0, Math.round(frame)));
  }
}

/** The error for an edit whose document has changed since the edit began. */
export function conflictError(label: string): UserError {
  return new UserError(`The audio has changed meanwhile. Run ${label} again.`);
}

/** Calls `next` with a value: at once, or when it resolves if it is a promise. */
function chainMaybePromise<Value, Result>(
  value: Value | Promise<Value>,
  next: (value: Value) => Result | Promise<Result>,
): Result | Promise<Result> {
  return value instanceof Promise ? value.then(next) : next(value);
}
