import { arrangeChildren } from '../../dock/arrange-children';
import { buildElement } from '../element';
import './virtual-table.css';

export interface VirtualTableOptions<Item> {
  label: string;
  multiselectable?: boolean;
  /** Names an item's row for as long as it is listed. */
  keyOf(item: Item): string;
  /** Draws an item. An older row may take over its looks alone, so listeners belong on the table's body. */
  createRow(item: Item): HTMLTableRowElement;
  /** What an item's row is drawn from. While all of it stays the same, so does the row. */
  dependenciesOf(item: Item): readonly unknown[];
}

/** Rows kept ready above and below those in sight. */
const overscanRows = 12;

/**
 * A table that stays fast with thousands of rows: only those in sight are on the page. Each keeps its element
 * while its looks change, so that a press, a second click or the focus on it last through a redraw.
 */
export class VirtualTable<Item> {
  /** Scrolls the table. */
  readonly el: HTMLElement;
  readonly body = buildElement('tbody');
  readonly #head = buildElement('tr');
  /** Around the row with the focus, as far as it is in sight: its own outline would lie behind the first column. */
  readonly #ring = buildElement('div.focus-ring');
  readonly #grid: HTMLTableElement;
  readonly #options: VirtualTableOptions<Item>;
  readonly #above = buildElement('tr', { 'aria-hidden': 'true' });
  readonly #below = buildElement('tr', { 'aria-hidden': 'true' });
  readonly #itemOf = new WeakMap<Element, Item>();
  #dependencies = new WeakMap<Element, readonly unknown[]>();
  #items: readonly Item[] = [];
  #emptyText = '';
  /** The rows on the page, by key, and which part of the list they are. */
  #rows = new Map<string, HTMLTableRowElement>();
  #first = 0;
  #last = 0;
  #rowHeight = 24;
  #height = 0;
  #scrollTop = 0;
  #scrollLeft = 0;
  /** Where the table stood sideways before the focus came in. Null: someone has scrolled it since. */
  #restingLeft: number | null = null;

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
      { onscroll: () => this.#followScroll(), onfocusin: () => this.#placeRing() },
      this.#grid,
      this.#ring,
    );
    this.#keepSidewaysPlace();
    new ResizeObserver(() => {
      this.#rowHeight = this.#head.offsetHeight || this.#rowHeight;
      this.#height = this.el.clientHeight;
      this.#followScroll();
    }).observe(this.el);
  }

  /** Lists these items, or says why there are none. */
  show(items: readonly Item[], emptyText: string): void {
    this.#items = items;
    this.#emptyText = emptyText;
    this.#grid.ariaRowCount = String(items.length + 1);
    this.#fill();
  }

  /**
   * Sets the header cells, and so the columns. Those without a width of their own share what is left, and
   * scroll out of sight before they become too narrow to read.
   */
  setColumns(cells: readonly HTMLTableCellElement[]): void {
    arrangeChildren(this.#head, cells);
    const widths = cells.map(({ style }) => style.width || 'var(--text-width)');
    this.#grid.style.minWidth = `calc(${widths.join(' + ')})`;
  }

  /** Makes `--time-width`, for columns of times, as wide as the longest of these needs. */
  fitTimes(texts: readonly string[]): void {
    this.el.style.setProperty('--time-chars', String(Math.max(8, ...texts.map(({ length }) => length))));
  }

  /** Has every row drawn anew by the next `show`, such as when times are to read differently. */
  invalidateRows(): void {
    this.#dependencies = new WeakMap();
  }

  /** The item whose row an event comes from. */
  itemAt(target: EventTarget | null): Item | undefined {
    const row = (target as Element).closest('tr');
    return row ? this.#itemOf.get(row) : undefined;
  }

  /** Scrolls as little as needed to bring an item into sight. Returns its row. */
  reveal(item: Item): HTMLTableRowElement | undefined {
    const key = this.#options.keyOf(item);
    const index = this.#items.findIndex((listed) => this.#options.keyOf(listed) === key);
    if (index < 0) return undefined;
    const top = index * this.#rowHeight;
    // The header takes the height of one row from what is in sight.
    const least = top + 2 * this.#rowHeight - this.#height;
    this.el.scrollTop = Math.min(top, Math.max(least, this.#scrollTop));
    this.#followScroll();
    return this.#rows.get(key);
  }

  focus(item: Item): void {
    this.reveal(item)?.focus({ preventScroll: true });
  }

  /** Takes back what the browser scrolled sideways to show a field that Tab had led to. */
  #keepSidewaysPlace(): void {
    const { el } = this;
    const isInside = ({ relatedTarget }: FocusEvent) => el.contains(relatedTarget as Node | null);
    el.addEventListener('focusin', (event) => {
      if (!isInside(event)) this.#restingLeft = el.scrollLeft;
    });
    el.addEventListener('focusout', (event) => {
      if (!isInside(event) && this.#restingLeft !== null) el.scrollLeft = this.#restingLeft;
    });
    for (const own of ['wheel', 'pointerdown'] as const) {
      el.addEventListener(
        own,
        () => {
          this.#restingLeft = null;
        },
        { passive: true },
      );
    }
  }

  #followScroll(): void {
    const { scrollTop, scrollLeft } = this.el;
    if (scrollLeft !== this.#scrollLeft) this.#ring.style.left = `${scrollLeft}px`;
    [this.#scrollTop, this.#scrollLeft] = [scrollTop, scrollLeft];
    const [first, last] = this.#partInSight();
    if (first < this.#first || last > this.#last) this.#fill();
  }

  #partInSight(): [first: number, last: number] {
    const { length } = this.#items;
    const first = Math.floor(this.#scrollTop / this.#rowHeight);
    const last = Math.ceil((this.#scrollTop + this.#height) / this.#rowHeight);
    return [Math.min(first, length), Math.min(last, length)];
  }

  #fill(): void {
    const { length } = this.#items;
    const [first, last] = this.#partInSight();
    this.#first = Math.max(0, first - overscanRows);
    this.#last = Math.min(length, last + overscanRows);
    const rows = this.#items
      .slice(this.#first, this.#last)
      .map((item, i) => this.#drawRow(item, this.#first + i));
    // Tab leads here also while the row that it usually leads to is far away.
    const inSight = rows[first - this.#first];
    if (inSight?.getAttribute('tabindex') === '-1' && !rows.some(({ tabIndex }) => tabIndex === 0))
      inSight.tabIndex = 0;
    this.#above.style.height = `${this.#first * this.#rowHeight}px`;
    this.#below.style.height = `${(length - this.#last) * this.#rowHeight}px`;
    const focusGoes = this.#takeFocusFrom(rows);
    arrangeChildren(this.body, [this.#above, ...(length > 0 ? rows : [this.#createEmptyRow()]), this.#below]);
    this.#rows = new Map(rows.map((row) => [this.#options.keyOf(this.#itemOf.get(row)!), row]));
    if (focusGoes) this.body.querySelector<HTMLElement>('[tabindex="0"]')?.focus({ preventScroll: true });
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
    // Counted from 1, and the header is the first.
    drawn.ariaRowIndex = String(index + 2);
    if (old) takeLooks(old, drawn);
    const row = old ?? drawn;
    this.#itemOf.set(row, item);
    this.#dependencies.set(row, parts);
    return row;
  }

  #createEmptyRow(): HTMLTableRowElement {
    return buildElement('tr.no-rows', buildElement('td', buildElement('span', this.#emptyText)));
  }

  /** Takes the focus to the table when its row is about to leave the page, which would leave it nowhere. */
  #takeFocusFrom(staying: readonly HTMLTableRowElement[]): boolean {
    const { activeElement } = document;
    const row = this.body.contains(activeElement) && activeElement!.closest('tr');
    if (!row || staying.includes(row)) return false;
    this.#grid.focus({ preventScroll: true });
    return true;
  }
}

function takeLooks(row: HTMLTableRowElement, other: HTMLTableRowElement): void {
  takeAttributes(row, other);
  if (row.cells.length !== other.cells.length) {
    row.replaceChildren(...other.cells);
    return;
  }
  [...other.cells].forEach((cell, i) => {
    const old = row.cells[i];
    if (old.isEqualNode(cell)) return;
    takeAttributes(old, cell);
    old.replaceChildren(...cell.childNodes);
  });
}

function takeAttributes(element: Element, other: Element): void {
  for (const name of element.getAttributeNames()) {
    if (!other.hasAttribute(name)) element.removeAttribute(name);
  }
  for (const { name, value } of other.attributes) {
    if (element.getAttribute(name) !== value) element.setAttribute(name, value);
  }
}

/** The header cell of a column. Those of numbers are set against their right edge. */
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
