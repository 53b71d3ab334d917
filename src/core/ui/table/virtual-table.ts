import { arrangeChildren } from '../../dock/arrange-children';
import { buildElement, setText } from '../element';
import './virtual-table.css';

export interface VirtualTableOptions<Item> {
  label: string;
  multiselectable?: boolean;
  /** Returns a key that identifies the item's row. */
  keyOf(item: Item): string;
  /** Creates the row of an item. Its content may be copied to an existing row, so add listeners to the table's body. */
  createRow(item: Item): HTMLTableRowElement;
  /** Returns all values that the row of an item depends on. The row is only redrawn if one of them changes. */
  dependenciesOf(item: Item): readonly unknown[];
}

/** Rows that are rendered above and below the visible ones. */
const overscanRows = 12;

/**
 * A virtual list with columns: only the visible rows are in the page, so that thousands of them stay fast. Rows keep
 * their elements during redraws, so that clicks, double-clicks and the focus are not interrupted.
 */
export class VirtualTable<Item> {
  /** The scroll container. */
  readonly el: HTMLElement;
  readonly body = buildElement('tbody');
  readonly #head = buildElement('tr');
  /** The outline of the focused row. The row's own outline would be covered by the first column. */
  readonly #ring = buildElement('div.focus-ring');
  readonly #grid: HTMLTableElement;
  readonly #options: VirtualTableOptions<Item>;
  readonly #topSpacer = buildElement('tr', { 'aria-hidden': 'true' });
  readonly #bottomSpacer = buildElement('tr', { 'aria-hidden': 'true' });
  readonly #itemOf = new WeakMap<Element, Item>();
  #dependencies = new WeakMap<Element, readonly unknown[]>();
  #items: readonly Item[] = [];
  readonly #emptyText = buildElement('span');
  readonly #emptyRow = buildElement('tr.no-rows', buildElement('td', this.#emptyText));
  /** The rendered rows by key, and their range in the list. */
  #rows = new Map<string, HTMLTableRowElement>();
  #first = 0;
  #last = 0;
  #rowHeight = 24;
  #height = 0;
  #scrollTop = 0;
  #scrollLeft = 0;
  /** The horizontal scroll position before the table got the focus. Null: the user has scrolled since. */
  #scrollLeftBeforeFocus: number | null = null;

  constructor(options: VirtualTableOptions<Item>) {
    this.#options = options;
    this.#grid = buildElement(
      'table.table',
      {
        role: 'grid',
        tabindex: -1,
        'aria-label': options.label,
        'aria-multiselectable': options.multiselectable ? 'true' : null,
      },
      buildElement('thead', this.#head),
      this.body,
    );
    this.el = buildElement(
      'div.virtual-table',
      { onscroll: () => this.#onScroll(), onfocusin: () => this.#placeRing() },
      this.#grid,
      this.#ring,
    );
    this.#restoreScrollLeft();
    new ResizeObserver(() => {
      this.#rowHeight = this.#head.offsetHeight || this.#rowHeight;
      this.#height = this.el.clientHeight;
      this.#onScroll();
    }).observe(this.el);
  }

  /** Shows these items, or a text if there are none. */
  show(items: readonly Item[], emptyText: string): void {
    this.#items = items;
    setText(this.#emptyText, emptyText);
    this.#grid.ariaRowCount = String(items.length + 1);
    this.#renderRows();
  }

  /**
   * Sets the header cells, which define the columns. Columns without a width share the remaining space. If it is too
   * narrow for them, the table scrolls horizontally.
   */
  setColumns(cells: readonly HTMLTableCellElement[]): void {
    arrangeChildren(this.#head, cells);
    const widths = cells.map(({ style }) => style.width || 'var(--text-width)');
    this.#grid.style.minWidth = `calc(${widths.join(' + ')})`;
  }

  /** Sets `--time-width`, the width of time columns, to fit the longest of these texts. */
  fitTimes(texts: readonly string[]): void {
    this.el.style.setProperty('--time-chars', String(Math.max(8, ...texts.map(({ length }) => length))));
  }

  /** Redraws all rows at the next `show`, for example when the time format has changed. */
  invalidateRows(): void {
    this.#dependencies = new WeakMap();
  }

  /** The item in whose row an event was sent. */
  itemAt(target: EventTarget | null): Item | undefined {
    const row = (target as Element).closest('tr');
    return row ? this.#itemOf.get(row) : undefined;
  }

  /** Scrolls an item into view. Returns its row. */
  reveal(item: Item): HTMLTableRowElement | undefined {
    const key = this.#options.keyOf(item);
    const index = this.#items.findIndex((listed) => this.#options.keyOf(listed) === key);
    if (index < 0) return undefined;
    const top = index * this.#rowHeight;
    // The header covers the height of one row.
    const minScrollTop = top + 2 * this.#rowHeight - this.#height;
    this.el.scrollTop = Math.min(top, Math.max(minScrollTop, this.#scrollTop));
    this.#onScroll();
    return this.#rows.get(key);
  }

  focus(item: Item): void {
    this.reveal(item)?.focus({ preventScroll: true });
  }

  /** Restores the horizontal scroll position after the browser has scrolled to a field that got the focus by Tab. */
  #restoreScrollLeft(): void {
    const { el } = this;
    const isInside = ({ relatedTarget }: FocusEvent) => el.contains(relatedTarget as Node | null);
    el.addEventListener('focusin', (event) => {
      if (!isInside(event)) this.#scrollLeftBeforeFocus = el.scrollLeft;
    });
    el.addEventListener('focusout', (event) => {
      if (!isInside(event) && this.#scrollLeftBeforeFocus !== null)
        el.scrollLeft = this.#scrollLeftBeforeFocus;
    });
    for (const own of ['wheel', 'pointerdown'] as const) {
      el.addEventListener(
        own,
        () => {
          this.#scrollLeftBeforeFocus = null;
        },
        { passive: true },
      );
    }
  }

  #onScroll(): void {
    const { scrollTop, scrollLeft } = this.el;
    if (scrollLeft !== this.#scrollLeft) this.#ring.style.left = `${scrollLeft}px`;
    [this.#scrollTop, this.#scrollLeft] = [scrollTop, scrollLeft];
    const [first, last] = this.#visibleRange();
    if (first < this.#first || last > this.#last) this.#renderRows();
  }

  #visibleRange(): [first: number, last: number] {
    const { length } = this.#items;
    const first = Math.floor(this.#scrollTop / this.#rowHeight);
    const last = Math.ceil((this.#scrollTop + this.#height) / this.#rowHeight);
    return [Math.min(first, length), Math.min(last, length)];
  }

  #renderRows(): void {
    const { length } = this.#items;
    const [first, last] = this.#visibleRange();
    this.#first = Math.max(0, first - overscanRows);
    this.#last = Math.min(length, last + overscanRows);
    const rows = this.#items
      .slice(this.#first, this.#last)
      .map((item, i) => this.#drawRow(item, this.#first + i));
    // The Tab key must reach the table even if the row that is in the tab order is not rendered.
    const inSight = rows[first - this.#first];
    if (inSight?.getAttribute('tabindex') === '-1' && !rows.some(({ tabIndex }) => tabIndex === 0))
      inSight.tabIndex = 0;
    this.#topSpacer.style.height = `${this.#first * this.#rowHeight}px`;
    this.#bottomSpacer.style.height = `${(length - this.#last) * this.#rowHeight}px`;
    const losesFocus = this.#moveFocusToTable(rows);
    arrangeChildren(this.body, [
      this.#topSpacer,
      ...(length > 0 ? rows : [this.#emptyRow]),
      this.#bottomSpacer,
    ]);
    this.#rows = new Map(rows.map((row) => [this.#options.keyOf(this.#itemOf.get(row)!), row]));
    if (losesFocus) this.body.querySelector<HTMLElement>('[tabindex="0"]')?.focus({ preventScroll: true });
    this.#placeRing();
  }

  #placeRing(): void {
    const { activeElement } = document;
    if (!(activeElement instanceof HTMLTableRowElement) || !this.body.contains(activeElement)) return;
    this.#ring.style.top = `${activeElement.offsetTop}px`;
    this.#ring.style.height = `${activeElement.offsetHeight}px`;
  }

  #drawRow(item: Item, index: number): HTMLTableRowElement {
    const parts = [index, ...this.#options.dependenciesOf(item)];
    const old = this.#rows.get(this.#options.keyOf(item));
    if (old && this.#dependencies.get(old)?.every((part, i) => part === parts[i])) return old;
    const drawn = this.#options.createRow(item);
    // Row indices start at 1, which is the header.
    drawn.ariaRowIndex = String(index + 2);
    if (old) patchRow(old, drawn);
    const row = old ?? drawn;
    this.#itemOf.set(row, item);
    this.#dependencies.set(row, parts);
    return row;
  }

  /** Moves the focus to the table if its row is about to be removed. Returns whether it did. */
  #moveFocusToTable(staying: readonly HTMLTableRowElement[]): boolean {
    const { activeElement } = document;
    const row = this.body.contains(activeElement) && activeElement!.closest('tr');
    if (!row || staying.includes(row)) return false;
    this.#grid.focus({ preventScroll: true });
    return true;
  }
}

function patchRow(row: HTMLTableRowElement, other: HTMLTableRowElement): void {
  copyAttributes(row, other);
  if (row.cells.length !== other.cells.length) {
    row.replaceChildren(...other.cells);
    return;
  }
  [...other.cells].forEach((cell, i) => {
    const old = row.cells[i];
    if (old.isEqualNode(cell)) return;
    copyAttributes(old, cell);
    old.replaceChildren(...cell.childNodes);
  });
}

function copyAttributes(element: Element, other: Element): void {
  for (const name of element.getAttributeNames()) {
    if (!other.hasAttribute(name)) element.removeAttribute(name);
  }
  for (const { name, value } of other.attributes) {
    if (element.getAttribute(name) !== value) element.setAttribute(name, value);
  }
}

/** Builds the header cell of a column. Those of numbers are right-aligned. */
export function buildColumnHead(
  title: string | Node,
  { width, isNumber }: { width?: string; isNumber?: boolean } = {},
): HTMLTableCellElement {
  const properties = {
    scope: 'col',
    class: isNumber ? 'number' : null,
    style: width ? { width } : undefined,
  };
  return buildElement('th', properties, title);
}
