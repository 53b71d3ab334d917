import { Emitter } from '../emitter';

export interface HistoryEntry<State, Selected = unknown> {
  readonly label: string;
  readonly state: State;
  /** When the step was made, in milliseconds since 1970. */
  readonly time: number;
  /** What was selected before the step and after it, as far as it has changed that. */
  readonly selectionChange?: SelectionChange<Selected>;
}

export interface SelectionChange<Selected> {
  readonly before: Selected;
  readonly after: Selected;
}

/**
 * The steps of a document and which of them is current. Undo and redo only move the index. It makes no
 * assumption about what a state holds, so audio and sessions share it. With a change that undoes steps or does them again
 * comes what is to be selected for that.
 */
export class History<State, Selected extends object = object> extends Emitter<{
  change: [history: History<State, Selected>, selected?: Selected];
}> {
  entries: HistoryEntry<State, Selected>[];
  index = 0;
  /** Most entries kept. A lowered limit acts at the next push. */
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

  /** The step that undo takes back. */
  get undoLabel(): string {
    return this.canUndo ? this.entries[this.index].label : '';
  }

  /** The step that redo does again. */
  get redoLabel(): string {
    return this.canRedo ? this.entries[this.index + 1].label : '';
  }

  /** Adds a step. Past the limit the oldest go, but never the first: it is how the file was opened. */
  push(label: string, state: State): void {
    this.entries.splice(this.index + 1);
    this.entries.push({ label, state, time: Date.now() });
    while (this.entries.length > this.limit) this.#forget(1);
    this.index = this.entries.length - 1;
    this.#changed();
  }

  /** Replaces the current step's state, for a step that is still going on, such as a recording. */
  amend(state: State): void {
    this.entries[this.index] = { ...this.entries[this.index], state };
    this.#changed();
  }

  /** Keeps what the current step has changed of what is selected. A step that goes on gathers it. */
  recordSelection(selected: SelectionChange<Selected>): void {
    const entry = this.entries[this.index];
    this.entries[this.index] = {
      ...entry,
      selectionChange: mergeSelectionChanges(entry.selectionChange, selected),
    };
  }

  /** Makes a change that is no step of its own but holds in every step. */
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
    const selected = passed.map((step) => step.selectionChange?.[undoes ? 'before' : 'after']);
    this.#changed(Object.assign({}, ...selected));
    return true;
  }

  dropRedo(): boolean {
    if (!this.canRedo) return false;
    this.entries.splice(this.index + 1);
    this.#changed();
    return true;
  }

  /** Forgets the step that led to that state. The current one stays. */
  drop(state: State): void {
    const position = this.entries.findIndex((entry) => entry.state === state);
    if (position < 0 || position === this.index) return;
    this.#forget(position);
    if (position < this.index) this.index--;
    this.#changed();
  }

  /** Forgets every step but the current one. */
  clear(): void {
    this.entries = [this.entries[this.index]];
    this.index = 0;
    this.#changed();
  }

  /** The step behind it then leads from the one before it. */
  #forget(position: number): void {
    const [{ selectionChange }] = this.entries.splice(position, 1);
    const next = this.entries[position];
    if (next && selectionChange) {
      const merged = mergeSelectionChanges(selectionChange, next.selectionChange);
      this.entries[position] = { ...next, selectionChange: merged };
    }
  }

  #changed(selected?: Selected): void {
    this.emit('change', this, selected);
  }
}

/** What two steps in a row have changed together. */
function mergeSelectionChanges<Selected>(
  first?: SelectionChange<Selected>,
  second?: SelectionChange<Selected>,
): SelectionChange<Selected> {
  return {
    before: { ...second?.before, ...first?.before } as Selected,
    after: { ...first?.after, ...second?.after } as Selected,
  };
}
