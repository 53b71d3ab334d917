import type { App } from '../../core/app';
import { activatesRow, keepSpaceForPlayback } from '../../core/ui/list-keys';
import { RowSelection } from '../../core/ui/table/row-selection';
import { buildColumnHead, VirtualTable } from '../../core/ui/table/virtual-table';
import { createProblemRow } from './problem-rows';
import type { DiagnosticProblem } from './problems';

export interface ResultTableEvents {
  /** The selection has changed. */
  onSelect(): void;
  /** A problem was clicked or reached with the keys. */
  onReveal(problem: DiagnosticProblem): void;
  /** Enter was pressed. */
  onAct(): void;
  /** Space was pressed after a click, which plays. */
  onPlay(): void;
}

const columns: readonly [title: string, width: string][] = [
  ['#', 'var(--number-width)'],
  ['Start', 'var(--time-width)'],
  ['Length', 'var(--time-width)'],
  ['Channel', 'var(--channel-width)'],
  ['Level', ''],
];

/** The table of the results, with multiple selection. */
export class ResultTable {
  readonly #app: App;
  readonly #events: ResultTableEvents;
  readonly #table: VirtualTable<DiagnosticProblem>;
  readonly #selection: RowSelection<DiagnosticProblem>;
  #problems: readonly DiagnosticProblem[] = [];
  #channelCount = 0;

  constructor(app: App, events: ResultTableEvents) {
    this.#app = app;
    this.#events = events;
    this.#table = new VirtualTable<DiagnosticProblem>({
      label: 'Detected problems',
      multiselectable: true,
      keyOf: ({ id }) => id,
      dependenciesOf: (problem) => [
        problem,
        this.#channelCount,
        this.#isSelected(problem),
        this.#isCurrent(problem),
      ],
      createRow: (problem) => {
        const number = this.#problems.indexOf(problem) + 1;
        const row = createProblemRow(app, problem, number, this.#channelCount);
        row.ariaSelected = String(this.#isSelected(problem));
        row.tabIndex = this.#isCurrent(problem) ? 0 : -1;
        return row;
      },
    });
    this.#table.setColumns(
      columns.map(([title, width]) => buildColumnHead(title, { width, isNumber: title !== 'Channel' })),
    );
    this.#selection = new RowSelection(this.#table, (reached) => {
      if (reached) events.onReveal(reached);
      events.onSelect();
    });
    keepSpaceForPlayback(this.#table.body);
    this.#table.body.addEventListener('keydown', (event) => {
      if (event.key === ' ' && !activatesRow(this.#table.body, event)) {
        events.onPlay();
        return;
      }
      if (!this.#selection.handleKey(event) && !this.#handleKey(event)) return;
      event.preventDefault();
      event.stopPropagation();
    });
  }

  get el(): HTMLElement {
    return this.#table.el;
  }

  /** In the order of the list. */
  get selected(): DiagnosticProblem[] {
    return this.#selection.ids.size > 0 ? this.#problems.filter((problem) => this.#isSelected(problem)) : [];
  }

  show(
    problems: readonly DiagnosticProblem[],
    channelCount: number,
    length: number,
    emptyText: string,
  ): void {
    this.#problems = this.#selection.items = problems;
    this.#channelCount = channelCount;
    this.#table.fitTimes([this.#app.formatTime(length)]);
    this.#table.show(problems, emptyText);
  }

  clearSelection(): void {
    this.#selection.clear();
  }

  /** Goes back to the first row, for a new list. */
  restart(): void {
    this.#selection.reset();
  }

  /** Discards the rows after a change of the time format. */
  invalidateRows(): void {
    this.#table.invalidateRows();
  }

  #isSelected({ id }: DiagnosticProblem): boolean {
    return this.#selection.ids.has(id);
  }

  #isCurrent(problem: DiagnosticProblem): boolean {
    return problem === this.#selection.current;
  }

  /** Returns whether the key was handled. */
  #handleKey({ key, target }: KeyboardEvent): boolean {
    if (!this.#table.itemAt(target)) return false;
    if (key === 'Enter') this.#events.onAct();
    else if (key === 'Home') this.#selection.choose(this.#problems[0]);
    else if (key === 'End') this.#selection.choose(this.#problems.at(-1)!);
    else return false;
    return true;
  }
}
