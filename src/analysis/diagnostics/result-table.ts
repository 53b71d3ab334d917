import type { App } from '../../core/app';
import { buildColumnHead, LongTable } from '../../core/ui/table/long-table';
import { idsBetween, toggleId } from '../../core/ui/table/row-selection';
import { createProblemRow } from './problem-rows';
import type { DiagnosticProblem } from './problems';

export interface ResultTableEvents {
  /** The selection has changed. */
  onSelect(): void;
  /** Someone has gone to a problem. */
  onReveal(problem: DiagnosticProblem): void;
  /** Enter was pressed. */
  onAct(): void;
}

interface Choosing {
  /** Selects all from the row that was chosen before. */
  readonly extend?: boolean;
  readonly toggle?: boolean;
}

const columns: readonly [title: string, width: string][] = [
  ['#', '48px'],
  ['Start', 'var(--time-width)'],
  ['Length', 'var(--time-width)'],
  ['Channel', '56px'],
  ['Level', ''],
];

/** The problems that were found, to be gone through and selected. */
export class ResultTable {
  readonly #app: App;
  readonly #events: ResultTableEvents;
  readonly #table: LongTable<DiagnosticProblem>;
  #problems: readonly DiagnosticProblem[] = [];
  #channelCount = 0;
  #selected: ReadonlySet<string> = new Set();
  /** The row in the tab order, and the one last chosen without Shift. */
  #focusIndex = 0;
  #anchor = '';

  constructor(app: App, events: ResultTableEvents) {
    this.#app = app;
    this.#events = events;
    this.#table = new LongTable<DiagnosticProblem>({
      label: 'Detected problems',
      multiselectable: true,
      keyOf: ({ id }) => id,
      partsOf: (problem) => [problem, this.#channelCount, this.#isSelected(problem), this.#hasFocus(problem)],
      createRow: (problem) => {
        const number = this.#problems.indexOf(problem) + 1;
        const row = createProblemRow(app, problem, number, this.#channelCount);
        row.ariaSelected = String(this.#isSelected(problem));
        row.tabIndex = this.#hasFocus(problem) ? 0 : -1;
        return row;
      },
    });
    this.#table.setColumns(
      columns.map(([title, width]) => buildColumnHead(title, { width, isNumber: title !== 'Channel' })),
    );
    const { body } = this.#table;
    body.addEventListener('click', (event) => {
      const problem = this.#table.itemAt(event.target);
      if (problem) this.#choose(problem, { extend: event.shiftKey, toggle: event.ctrlKey || event.metaKey });
    });
    body.addEventListener('keydown', (event) => {
      if (!this.#handleKey(event)) return;
      event.preventDefault();
      event.stopPropagation();
    });
  }

  get el(): HTMLElement {
    return this.#table.el;
  }

  /** In the order of the list. */
  get selected(): DiagnosticProblem[] {
    return this.#selected.size > 0 ? this.#problems.filter((problem) => this.#isSelected(problem)) : [];
  }

  show(
    problems: readonly DiagnosticProblem[],
    channelCount: number,
    length: number,
    emptyText: string,
  ): void {
    this.#problems = problems;
    this.#channelCount = channelCount;
    this.#focusIndex = Math.min(this.#focusIndex, Math.max(0, problems.length - 1));
    this.#table.fitTimes([this.#app.formatTime(length)]);
    this.#table.show(problems, emptyText);
  }

  clearSelection(): void {
    this.#selected = new Set();
  }

  /** Back to the first row, for another list. */
  restart(): void {
    this.clearSelection();
    this.#focusIndex = 0;
  }

  /** Times are to read differently. */
  forgetLooks(): void {
    this.#table.forgetLooks();
  }

  #isSelected({ id }: DiagnosticProblem): boolean {
    return this.#selected.has(id);
  }

  #hasFocus(problem: DiagnosticProblem): boolean {
    return problem === this.#problems[this.#focusIndex];
  }

  #choose(problem: DiagnosticProblem, { extend = false, toggle = false }: Choosing = {}): void {
    if (extend && this.#selected.size > 0) {
      this.#selected = new Set(idsBetween(this.#problems, this.#anchor, problem.id));
    } else {
      this.#selected = toggle ? toggleId(this.#selected, problem.id) : new Set([problem.id]);
      this.#anchor = problem.id;
    }
    this.#focusIndex = this.#problems.indexOf(problem);
    this.#events.onReveal(problem);
    this.#events.onSelect();
    this.#table.focus(problem);
  }

  /** Answers whether the key meant something here. */
  #handleKey({ key, shiftKey, ctrlKey, metaKey, target }: KeyboardEvent): boolean {
    const problem = this.#table.itemAt(target);
    if (!problem) return false;
    const index = this.#problems.indexOf(problem);
    const command = ctrlKey || metaKey;
    const goTo = { ArrowDown: index + 1, ArrowUp: index - 1, Home: 0, End: this.#problems.length - 1 }[key];
    if (goTo !== undefined) {
      const next = this.#problems[goTo];
      if (next) this.#choose(next, { extend: shiftKey && key.startsWith('Arrow') });
    } else if (key === ' ') {
      this.#choose(problem, { toggle: true });
    } else if (key === 'Enter') {
      this.#events.onAct();
    } else if (command && key.toLowerCase() === 'a') {
      this.#selected = new Set(this.#problems.map(({ id }) => id));
      this.#events.onSelect();
    } else {
      return false;
    }
    return true;
  }
}
