import type { VirtualTable } from './virtual-table';

interface Choosing {
  /** Selects all rows from the one that was chosen before. */
  readonly extend?: boolean;
  /** Selects one row more or, when it is selected, one less. With `extend`, what was selected stays so. */
  readonly toggle?: boolean;
}

interface Listed {
  readonly id: string | number;
}

/** Draws the table anew. It hears which row someone has gone to, and whether others are selected with it. */
type OnSelect<Item> = (reached?: Item, choosing?: Choosing) => void;

/** Which rows of a table are selected, and which of them the keyboard is on. Fields in a row keep their clicks. */
export class RowSelection<Item extends Listed> {
  readonly #table: Pick<VirtualTable<Item>, 'body' | 'itemAt' | 'focus'>;
  readonly #onChange: OnSelect<Item>;
  #items: readonly Item[] = [];
  #ids: ReadonlySet<Item['id']> = new Set();
  /** The row last chosen without Shift. */
  #anchor?: Item['id'];
  #focusIndex = 0;

  constructor(table: Pick<VirtualTable<Item>, 'body' | 'itemAt' | 'focus'>, onChange: OnSelect<Item>) {
    this.#table = table;
    this.#onChange = onChange;
    table.body.addEventListener('click', ({ target, shiftKey, ctrlKey, metaKey }) => {
      if ((target as Element).matches('input, select')) return;
      const item = table.itemAt(target);
      if (item) this.choose(item, { extend: shiftKey, toggle: ctrlKey || metaKey });
    });
  }

  /** What the table lists from now on. Rows that are gone are no longer selected. */
  set items(items: readonly Item[]) {
    const at = items.findIndex(({ id }) => id === this.current?.id);
    this.#items = items;
    this.#focusIndex = at >= 0 ? at : Math.min(this.#focusIndex, Math.max(0, items.length - 1));
    if (this.#ids.size > 0) this.#ids = new Set(items.map(({ id }) => id).filter((id) => this.#ids.has(id)));
  }

  /** The ids of the selected rows, from the top. */
  get ids(): ReadonlySet<Item['id']> {
    return this.#ids;
  }

  /** For what is selected elsewhere, too. The keyboard is led to it. */
  set ids(ids: ReadonlySet<Item['id']>) {
    this.#ids = ids;
    if (ids.size > 0 && !(this.current && ids.has(this.current.id)))
      this.#focusIndex = Math.max(
        0,
        this.#items.findIndex(({ id }) => ids.has(id)),
      );
  }

  /** The row that the Tab key leads to. */
  get current(): Item | undefined {
    return this.#items[this.#focusIndex];
  }

  clear(): void {
    this.#ids = new Set();
  }

  /** Back to the first row, for another list. */
  reset(): void {
    this.clear();
    this.#focusIndex = 0;
  }

  /** Goes to a row and selects it alone, with those up to it, or adds or takes it out. */
  choose(item: Item, { extend = false, toggle = false }: Choosing = {}): void {
    const anchor = extend && this.#ids.size > 0 && this.#items.find(({ id }) => id === this.#anchor);
    if (anchor) {
      const kept = toggle ? this.#ids : [];
      this.#ids = new Set([...kept, ...idsBetween(this.#items, anchor.id, item.id)]);
    } else {
      this.#ids = toggle ? toggleId(this.#ids, item.id) : new Set([item.id]);
      this.#anchor = item.id;
    }
    this.#focusIndex = this.#items.findIndex(({ id }) => id === item.id);
    this.#onChange(item, { extend: Boolean(anchor), toggle });
    this.#table.focus(item);
  }

  /** Does what arrows, Space and Ctrl+A mean on a row. Answers whether the key was one of them. */
  handleKey({ key, shiftKey, ctrlKey, metaKey, target }: KeyboardEvent): boolean {
    const item = this.#table.itemAt(target);
    if (!item) return false;
    // A row that looks the same may still stand for an older record.
    const listed = this.#items.find(({ id }) => id === item.id) ?? item;
    const next = rowForArrowKey(key, this.#items, listed);
    if (next) {
      this.choose(next, { extend: shiftKey });
    } else if (key === ' ') {
      this.choose(item, { toggle: true });
    } else if ((ctrlKey || metaKey) && key.toLowerCase() === 'a') {
      this.#ids = new Set(this.#items.map(({ id }) => id));
      this.#onChange();
    } else {
      return false;
    }
    return true;
  }
}

/** The row that an arrow key leads to from another, which is the same one at the end. Other keys lead nowhere. */
export function rowForArrowKey<Row>(key: string, rows: readonly Row[], from: Row): Row | undefined {
  const step = { ArrowDown: 1, ArrowUp: -1 }[key];
  return step ? (rows[rows.indexOf(from) + step] ?? from) : undefined;
}

/** The selected ids with one more or, when it was among them, one less. */
export function toggleId<Id>(selected: ReadonlySet<Id>, id: Id): Set<Id> {
  const changed = new Set(selected);
  if (!changed.delete(id)) changed.add(id);
  return changed;
}

/** The ids from one listed item to another, both included. */
function idsBetween<Item extends Listed>(
  listed: readonly Item[],
  from: Item['id'],
  to: Item['id'],
): Item['id'][] {
  const ends = [from, to].map((end) => listed.findIndex(({ id }) => id === end));
  return listed.slice(Math.min(...ends), Math.max(...ends) + 1).map(({ id }) => id);
}
