import { Emitter } from '../emitter';

export interface HistoryEntry<State> {
  readonly label: string;
  readonly state: State;
  /** When the step was made, in milliseconds since 1970. */
  readonly time: number;
}

/**
 * The steps of a document and which of them is current. Undo and redo only move the index. It makes no
 * assumption about what a state holds, so audio and sessions share it.
 */
export class History<State> extends Emitter<{ change: [history: History<State>] }> {
  entries: HistoryEntry<State>[];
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
    if (this.entries.length > this.limit) this.entries.splice(1, this.entries.length - this.limit);
    this.index = this.entries.length - 1;
    this.#changed();
  }

  /** Replaces the current step's state, for a step that is still going on, such as a recording. */
  amend(state: State): void {
    this.entries[this.index] = { ...this.entries[this.index], state };
    this.#changed();
  }

  /** Makes a change that is no step of its own but holds in every step. */
  outside(state: State, rewrite: (state: State) => State): void {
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
    this.index = position;
    this.#changed();
    return true;
  }

  dropRedo(): boolean {
    if (!this.canRedo) return false;
    this.entries.splice(this.index + 1);
    this.#changed();
    return true;
  }

  /** Forgets one step. The current one stays. */
  drop(entry: HistoryEntry<State>): void {
    const position = this.entries.indexOf(entry);
    if (position < 0 || position === this.index) return;
    this.entries.splice(position, 1);
    if (position < this.index) this.index--;
    this.#changed();
  }

  /** Forgets every step but the current one. */
  clear(): void {
    this.entries = [this.entries[this.index]];
    this.index = 0;
    this.#changed();
  }

  #changed(): void {
    this.emit('change', this);
  }
}
