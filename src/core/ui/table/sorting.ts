import { buildElement } from '../element';
import { createIcon } from '../icons';
import { buildColumnHead } from './virtual-table';
import './sorting.css';

export interface Sort<Column extends string> {
  readonly col: Column;
  /** 1 is ascending. */
  readonly dir: 1 | -1;
}

/** Sorts items by a key. Descending order is the exact reverse of the ascending one, even for equal keys. */
export function sortBy<Item>(
  items: readonly Item[],
  keyOf: (item: Item) => string | number,
  dir: 1 | -1,
): Item[] {
  const sorted = items
    .map((item) => ({ item, key: keyOf(item) }))
    .sort((a, b) => (a.key < b.key ? -1 : Number(a.key > b.key)))
    .map(({ item }) => item);
  return dir === 1 ? sorted : sorted.reverse();
}

/** Header cells that sort the table by their column. A second click reverses the order. */
export class SortHeaders<Column extends string> {
  readonly cells: ReadonlyMap<Column, HTMLTableCellElement>;
  #sort: Sort<Column> | null = null;

  constructor(
    columns: readonly { readonly id: Column; readonly label: string; readonly width?: string }[],
    onSort: (sort: Sort<Column>) => void,
  ) {
    const press = (col: Column) => {
      const isReversed = this.#sort?.col === col && this.#sort.dir === 1;
      onSort({ col, dir: isReversed ? -1 : 1 });
    };
    this.cells = new Map(
      columns.map(({ id, label, width }) => {
        const button = buildElement(
          'button.sort-button',
          { type: 'button', onclick: () => press(id) },
          buildElement('span', label),
        );
        return [id, buildColumnHead(button, { width })];
      }),
    );
  }

  /** Marks the column by which the table is sorted. */
  show(sort: Sort<Column> | null): void {
    this.#sort = sort;
    for (const [id, cell] of this.cells) {
      const dir = id === sort?.col ? sort.dir : 0;
      const order = ['descending', 'none', 'ascending'][dir + 1];
      if (cell.ariaSort === order) continue;
      cell.ariaSort = order;
      const button = cell.firstElementChild!;
      button.querySelector('.icon')?.remove();
      if (dir) button.append(createIcon(dir === 1 ? 'chevron-up' : 'chevron-down', 12));
    }
  }
}
