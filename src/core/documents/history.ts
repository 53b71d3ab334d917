import { Emitter } from '../emitter';

export interface HistoryEntry<State, Placement = unknown> {
  readonly label: string;
  readonly state: State;
  /** The time of the step, in milliseconds since 1970. */
  readonly time: number;
  /** The selection before and after the step, if the step has changed it. */
  readonly selectionChange?: SelectionChange<Placement>;
}

export interface SelectionChange<Placement> {
  readonly before: Placement;
  readonly after: Placement;
}

/**
 * The undo history of a document: its states, and the index of the current one. It makes no assumption about the
 * states, so that audio and sessions share it. The change event of undo and redo contains the selection to restore.
 */
export class History<State, Placement extends object = object> extends Emitter<{
  change: [history: History<State, Placement>, selected?: Placement];
}> {
  entries: HistoryEntry<State, Placement>[];
  index = 0;
  /** The maximum number of entries. A lower limit applies from the next push on. */
  limit: number;

  constructor(state: State, { label = 'Open', limit = 200 } = {}) {
    super();
    this.entries = [{ label, state, time: Date.now() }];
    this.limit = limit;
  }

  get state(): State {
    return this.entries[this.index].state;
  }

  get canUndo(): boolean {
    return this.index > 0;
  }

  get canRedo(): boolean {
    return this.index < this.entries.length - 1;
  }

  /** The label of the step that undo reverts. */
  get undoLabel(): string {
    return this.canUndo ? this.entries[this.index].label : '';
  }

  /** The label of the step that redo repeats. */
  get redoLabel(): string {
    return this.canRedo ? this.entries[this.index + 1].label : '';
  }

  /**
   * Adds a step and drops the redo steps. Beyond the limit, the oldest steps are dropped, but never the first entry,
   * which is the opened file.
   */
  push(label: string, state: State): void {
    this.entries.splice(this.index + 1);
    this.entries.push({ label, state, time: Date.now() });
    while (this.entries.length > this.limit) this.#removeEntry(1);
    this.index = this.entries.length - 1;
    this.#changed();
  }

  /** Replaces the state of the current step while it is in progress, such as a recording. */
  amend(state: State): void {
    this.entries[this.index] = { ...this.entries[this.index], state };
    this.#changed();
  }

  /** Stores how the current step has changed the selection. Repeated calls for the same step are merged. */
  recordSelection(change: SelectionChange<Placement>): void {
    const entry = this.entries[this.index];
    this.entries[this.index] = {
      ...entry,
      selectionChange: mergeSelectionChanges(entry.selectionChange, change),
    };
  }

  /**
   * Applies a change to all entries, without a step of its own: `state` replaces the current state, and `rewrite`
   * changes the others.
   */
  amendAll(state: State, rewrite: (state: State) => State): void {
    this.entries = this.entries.map((entry, i) => ({
      ...entry,
      state: i === this.index ? state : rewrite(entry.state),
    }));
    this.#changed();
  }

  undo(): boolean {
    return this.goTo(this.index - 1);
  }

  redo(): boolean {
    return this.goTo(this.index + 1);
  }

  goTo(position: number): boolean {
    if (position < 0 || position >= this.entries.length || position === this.index) return false;
    const undoes = position < this.index;
    const passed = undoes
      ? this.entries.slice(position + 1, this.index + 1).reverse()
      : this.entries.slice(this.index + 1, position + 1);
    this.index = position;
    const placements = passed.map((step) => step.selectionChange?.[undoes ? 'before' : 'after']);
    this.#changed(Object.assign({}, ...placements));
    return true;
  }

  dropRedo(): boolean {
    if (!this.canRedo) return false;
    this.entries.splice(this.index + 1);
    this.#changed();
    return true;
  }

  /** Removes the entry with this state, unless it is the current one. */
  removeStep(state: State): void {
    const position = this.entries.findIndex((entry) => entry.state === state);
    if (position < 0 || position === this.index) return;
    this.#removeEntry(position);
    if (position < this.index) this.index--;
    this.#changed();
  }

  /** Removes all entries but the current one. */
  clear(): void {
    this.entries = [this.entries[this.index]];
    this.index = 0;
    this.#changed();
  }

  /** Removes an entry. The next one then contains the selection changes of both. */
  #removeEntry(position: number): void {
    const [{ selectionChange }] = this.entries.splice(position, 1);
    const next = this.entries[position];
    if (next && selectionChange) {
      const merged = mergeSelectionChanges(selectionChange, next.selectionChange);
      this.entries[position] = { ...next, selectionChange: merged };
    }
  }

  #changed(placement?: Placement): void {
    this.emit('change', this, placement);
  }
}

/** Merges the selection changes of two successive steps. */
function mergeSelectionChanges<Placement>(
  first?: SelectionChange<Placement>,
  second?: SelectionChange<Placement>,
): SelectionChange<Placement> {
  return {
    before: { ...second?.before, ...first?.before } as Placement,
    after: { ...first?.after, ...second?.after } as Placement,
  };
}
