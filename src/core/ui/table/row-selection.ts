import type { VirtualTable } from './virtual-table';

interface SelectionModifiers {
  /** Selects the rows from the anchor to this one. */
  readonly extend?: boolean;
  /** Toggles a row. With `extend`, adds the range to the selection. */
  readonly toggle?: boolean;
}

interface Identifiable {
  readonly id: string | number;
}

/** Redraws the table. Gets the row that the user has selected, and the modifiers. */
type OnSelect<Item> = (item?: Item, modifiers?: SelectionModifiers) => void;

/** The selected rows of a table, and the current row of the keyboard. Clicks on fields within a row don't select it. */
export class RowSelection<Item extends Identifiable> {
  readonly #table: Pick<VirtualTable<Item>, 'body' | 'itemAt' | 'focus'>;
  readonly #onChange: OnSelect<Item>;
  #items: readonly Item[] = [];
  #ids: ReadonlySet<Item['id']> = new Set();
  /** The last row that was selected without Shift, where ranges begin. */
  #anchor?: Item['id'];
  #focusIndex = 0;
  /** The arrow key that selects the current row, and not the next one, since that row replaces a removed one. */
  #keyToCurrent?: 'ArrowDown' | 'ArrowUp';

  constructor(table: Pick<VirtualTable<Item>, 'body' | 'itemAt' | 'focus'>, onChange: OnSelect<Item>) {
    this.#table = table;
    this.#onChange = onChange;
    table.body.addEventListener('click', ({ target, shiftKey, ctrlKey, metaKey }) => {
      if ((target as Element).matches('input, select')) return;
      const item = table.itemAt(target);
      if (item) this.choose(item, { extend: shiftKey, toggle: ctrlKey || metaKey });
    });
  }

  /** Sets the listed items. Removed ones are deselected. */
  set items(items: readonly Item[]) {
    const at = items.findIndex(({ id }) => id === this.current?.id);
    if (at < 0)
      this.#keyToCurrent = this.current && (this.#focusIndex < items.length ? 'ArrowDown' : 'ArrowUp');
    this.#items = items;
    this.#focusIndex = at >= 0 ? at : Math.min(this.#focusIndex, Math.max(0, items.length - 1));
    if (this.#ids.size > 0) this.#ids = new Set(items.map(({ id }) => id).filter((id) => this.#ids.has(id)));
  }

  /** The ids of the selected rows. */
  get ids(): ReadonlySet<Item['id']> {
    return this.#ids;
  }

  /** Sets a selection that was made elsewhere, and moves the current row there. */
  set ids(ids: ReadonlySet<Item['id']>) {
    this.#ids = ids;
    if (ids.size > 0 && !(this.current && ids.has(this.current.id)))
      this.#focusIndex = Math.max(
        0,
        this.#items.findIndex(({ id }) => ids.has(id)),
      );
  }

  /** The row in the tab order. */
  get current(): Item | undefined {
    return this.#items[this.#focusIndex];
  }

  clear(): void {
    this.#ids = new Set();
  }

  /** Clears the selection and returns to the first row, for another list. */
  reset(): void {
    this.clear();
    this.#focusIndex = 0;
  }

  /** Moves to a row and selects it: alone, as the end of a range, or by toggling it. */
  choose(item: Item, { extend = false, toggle = false }: SelectionModifiers = {}): void {
    const anchor = extend && this.#ids.size > 0 && this.#items.find(({ id }) => id === this.#anchor);
    if (anchor) {
      const kept = toggle ? this.#ids : [];
      this.#ids = new Set([...kept, ...idsBetween(this.#items, anchor.id, item.id)]);
    } else {
      this.#ids = toggle ? toggleId(this.#ids, item.id) : new Set([item.id]);
      this.#anchor = item.id;
    }
    this.#focusIndex = this.#items.findIndex(({ id }) => id === item.id);
    this.#keyToCurrent = undefined;
    this.#onChange(item, { extend: Boolean(anchor), toggle });
    this.#table.focus(item);
  }

  /** Handles arrow keys, Space and Ctrl+A. Returns whether the key was handled. */
  handleKey({ key, shiftKey, ctrlKey, metaKey, target }: KeyboardEvent): boolean {
    const item = this.#table.itemAt(target);
    if (!item) return false;
    // An unchanged row may still refer to an older record of the same item.
    const listed = this.#items.find(({ id }) => id === item.id) ?? item;
    const staysHere = key === this.#keyToCurrent && !this.#ids.has(item.id);
    const next = staysHere ? listed : rowForArrowKey(key, this.#items, listed);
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

/**
 * Returns the row that an arrow key selects, which is the same one at the end of the list. Undefined for other keys.
 */
export function rowForArrowKey<Row>(key: string, rows: readonly Row[], from: Row): Row | undefined {
  const step = { ArrowDown: 1, ArrowUp: -1 }[key];
  return step ? (rows[rows.indexOf(from) + step] ?? from) : undefined;
}

/** Returns a copy of the set in which an id is toggled. */
export function toggleId<Id>(selected: ReadonlySet<Id>, id: Id): Set<Id> {
  const changed = new Set(selected);
  if (!changed.delete(id)) changed.add(id);
  return changed;
}

/** The ids from one item to another, both included. */
function idsBetween<Item extends Identifiable>(
  listed: readonly Item[],
  from: Item['id'],
  to: Item['id'],
): Item['id'][] {
  const ends = [from, to].map((end) => listed.findIndex(({ id }) => id === end));
  return listed.slice(Math.min(...ends), Math.max(...ends) + 1).map(({ id }) => id);
}
