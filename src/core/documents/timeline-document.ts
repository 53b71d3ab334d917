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

/** The fewest frames that a view shows. */
export const minViewFrames = 16;

/**
 * What the contents of a document over time have in common. An edit copies the record and replaces only what it
 * changes, so what stayed the same is the same object; dirty checks and undo stand on that.
 */
export interface TimelineState {
  readonly sampleRate: number;
  readonly markers: readonly Marker[];
}

/** An edit that is about to become a step. */
export interface ProposedEdit<State> {
  readonly label: string;
  readonly before: State;
  readonly after: State;
}

/**
 * Stands between the edits of a document and its history, such as a selection by frequency that every edit must
 * keep to. It answers with the state to record: `after`, another one, or null to refuse the edit. What it has to
 * say about a refusal it says in a notice. A filter that needs time answers with a promise; to what does not concern
 * it, such as a marker, it answers at once.
 */
export type EditFilter<State> = (edit: ProposedEdit<State>) => State | null | Promise<State | null>;

/** Where an edit leaves the selection and the cursor. */
export interface EditPlacement {
  selection?: DocumentSelection;
  cursor?: number;
}

/** Changes without an event, for what is a part of a greater change. */
export interface SilentOptions {
  silent?: boolean;
}

export interface TimelineDocumentOptions<State> {
  name: string;
  state: State;
  source?: DocumentSource;
  /** Names the history's first entry. */
  firstStep?: string;
}

/**
 * A document over time: its steps, markers, selection, cursor and view. Audio files and sessions extend it with
 * what their states hold. Positions are whole frames; only the view may begin and end between two.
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
  /** The state last saved; null for what was never saved, such as a recovered file. */
  savedState: State | null;
  saving?: Promise<boolean>;
  pendingEdit?: Promise<unknown>;
  view: Required<DocumentView> = { start: 0, end: 0, amp: 1 };
  selection: DocumentSelection = { start: 0, end: 0 };
  cursor = 0;
  /** Whether the view shows all there is. It goes on doing so when that becomes longer or shorter. */
  #showsAll = true;
  /** What the last change was told with. */
  #lastEmitted: State;
  /** Every edit passes them in this order before it is recorded. */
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
      this.place(selected);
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

  /** The last frame that selection, cursor and view may reach. */
  get extent(): number {
    return this.length;
  }

  get fullViewLength(): number {
    return Math.max(this.length, this.sampleRate);
  }

  /** While another state than the saved one is current. Undoing back to it makes the document clean. */
  get dirty(): boolean {
    return this.state !== this.savedState;
  }

  get hasSelection(): boolean {
    return this.selection.end > this.selection.start;
  }

  /** What commands on "the selection or the whole file" work on. */
  editRange(): [start: number, end: number] {
    return this.hasSelection ? [this.selection.start, this.selection.end] : [0, this.length];
  }

  /**
   * Records an edit as a step, as far as the filters let it through. False when there is nothing to record. The
   * answer is a promise only where a filter takes its time; what is edited meanwhile is never overwritten.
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
   * Records what was worked out from `before`, which may have taken a while. Fails when the document has moved on since:
   * what reached it meanwhile is never overwritten.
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

  /** Records a step past the filters: sound that comes in, and edits that are confined already. */
  record(label: string, state: State, placement?: Placement): boolean {
    const before = this.state;
    if (state === before) return false;
    if (!markerPrefs.undo && onlyMarkersChanged(before, state)) {
      this.history.amendAll(state, rebaseMarkerChange(before.markers, state.markers));
      this.place(placement);
    } else {
      const previous = this.currentPlacement;
      this.addStep(label, state, placement);
      this.place(placement);
      this.#recordSelection(previous, before);
    }
    this.emit('change', { kind: 'edit', label, before });
    return true;
  }

  /** Makes `whenSettled` wait for work that is going to change the audio. */
  addPendingWork(work: Promise<unknown>): void {
    const arriving = work
      .catch((error) => console.error(`[${this.kind}]`, error))
      .finally(() => this.#pendingWork.delete(arriving));
    this.#pendingWork.add(arriving);
  }

  /** The work under way that is going to change the audio. */
  get pendingWork(): readonly Promise<unknown>[] {
    return this.pendingEdit ? [...this.#pendingWork, this.pendingEdit] : [...this.#pendingWork];
  }

  /** Resolves when no such work is left. Whatever writes the audio to a file awaits it first. */
  async whenSettled(): Promise<void> {
    for (let work = this.pendingWork; work.length > 0; work = this.pendingWork)
      await Promise.allSettled(work);
  }

  /** Edits made since that state leave the document changed. Null: no stored file holds any state of it. */
  markSaved(state: State | null = this.state): void {
    this.savedState = state;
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

  /** Shows these frames, as far as there are any: at least a few, at most all of them or one second. */
  setView(start: number, end: number, { silent }: SilentOptions = {}): void {
    const extent = Math.max(1, this.extent);
    const span = Math.min(Math.max(minViewFrames, end - start), Math.max(extent, this.sampleRate));
    const from = Math.min(Math.max(0, start), Math.max(0, extent - span));
    this.view = { start: from, end: from + span, amp: this.view.amp };
    this.#showsAll = from === 0 && this.view.end === this.fullViewLength;
    if (!silent) this.emit('change', { kind: 'view' });
  }

  setAmp(amp: number): void {
    const [least, most] = this.ampRange;
    this.view = { ...this.view, amp: Math.min(most, Math.max(least, amp)) };
    this.emit('change', { kind: 'view' });
  }

  /** Brings view, selection and cursor back inside a document that got shorter. */
  clampView(): void {
    const { start, end } = this.#showsAll ? { start: 0, end: this.fullViewLength } : this.view;
    this.setView(start, end, { silent: true });
    this.setSelection(this.selection.start, this.selection.end, { silent: true });
    this.setCursor(this.cursor, { silent: true });
  }

  /** How far the vertical zoom goes. */
  protected get ampRange(): [least: number, most: number] {
    return [0.05, 1000];
  }

  /** What is selected, as a placement that selects it again. */
  protected get currentPlacement(): Placement {
    const { selection, cursor } = this;
    return { selection, cursor } as Placement;
  }

  /** The parts of it that a step has changed. Selection and cursor belong together. */
  protected changedPlacementKeys({ selection, cursor }: Placement, _before: State): (keyof Placement)[] {
    const { start, end } = this.selection;
    const isSame = start === selection?.start && end === selection.end && cursor === this.cursor;
    return isSame ? [] : ['selection', 'cursor'];
  }

  /** Has the current step, which was made from that, bring it back when it is undone. */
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

  /** Brings what hangs on the state in step with it. Called whenever another state is current. */
  protected onStateChange(_before: State): void {
    this.clampView();
  }

  protected addStep(label: string, state: State, _placement?: Placement): void {
    this.history.push(label, state);
  }

  /** Leaves selection and cursor where the edit wants them, silently: the edit's own event follows. */
  protected place({ selection, cursor }: EditPlacement = {}): void {
    // Sessions also say which tracks it runs over.
    if (selection) this.setSelection(selection.start, selection.end, { ...selection, silent: true });
    if (cursor !== undefined) this.setCursor(cursor, { silent: true });
  }

  #clampFrame(frame: number): number {
    return Math.min(this.extent, Math.max(0, Math.round(frame)));
  }
}

/** What an edit fails with when its document is no longer as it was when the edit began. */
export function conflictError(label: string): UserError {
  return new UserError(`The audio has changed meanwhile. Run ${label} again.`);
}

/** Goes on at once with a value that is there, and later with one that is promised. */
function chainMaybePromise<Value, Result>(
  value: Value | Promise<Value>,
  next: (value: Value) => Result | Promise<Result>,
): Result | Promise<Result> {
  return value instanceof Promise ? value.then(next) : next(value);
}
