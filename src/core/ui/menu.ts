import type { App } from '../app';
import { buildElement } from './element';
import { createIcon } from './icons';
import './menu.css';
import {
  buildMenuItems,
  type CommandItem,
  type MenuEntry,
  type MenuItem,
  pruneMenu,
  type SubmenuItem,
} from './menu-items';

export type MenuCloseReason =
  'close' | 'sub' | 'activate' | 'escape' | 'tab' | 'back' | 'outside' | 'switch' | 'toggle' | 'search';

export interface PopupMenuOptions {
  x?: number;
  y?: number;
  /** The element that opened the menu. Opening it again from there closes it. */
  anchor?: HTMLElement;
  onClose?(reason: MenuCloseReason): void;
  label?: string;
  focus?: 'first' | 'last' | 'none';
  /** Whether the menu opens upwards from `y`. */
  above?: boolean;
}

/** Smallest distance to the edges of the window's safe area, in pixels. */
const windowMargin = 4;
/** Distance between a menu and its anchor, in pixels. */
const anchorGap = 2;
let openRoot: PopupMenu | null = null;

/** Opens a menu at a point of the window. Only one menu is open at a time, with its submenus. */
export function openPopupMenu(
  app: App,
  items: readonly MenuItem[],
  options: PopupMenuOptions = {},
): PopupMenu {
  const previous = openRoot;
  const again = options.anchor && options.anchor === previous?.anchor;
  previous?.close(again ? 'toggle' : 'switch');
  if (previous && again) return previous;
  return new PopupMenu(app, items, options);
}

/** Opens a context menu with all enabled items. Returns null if there are none. */
export function openContextMenu(
  app: App,
  entries: readonly MenuEntry[],
  x: number,
  y: number,
  label = 'Context menu',
): PopupMenu | null {
  const items = pruneMenu(buildMenuItems(app, entries));
  return items.length > 0 ? openPopupMenu(app, items, { x, y, label }) : null;
}

/** An open menu. */
export class PopupMenu {
  readonly el: HTMLElement;
  readonly anchor?: HTMLElement;
  readonly parentMenu: PopupMenu | null;
  /** The element that gets the focus when the menu closes and no other element has it. */
  readonly returnFocus: HTMLElement | null;
  child: PopupMenu | null = null;
  /** Set by the menu bar: the arrow keys Left and Right open the neighbouring menu. */
  onNavigate?: (step: 1 | -1) => void;
  readonly #app: App;
  readonly #rows = new Map<Element, MenuItem>();
  /** Submenus that don't fit beside this menu. Only a click opens them. */
  readonly #overlappingSubmenus = new Set<SubmenuItem>();
  /** The row that returns to the parent menu, which this one covers. */
  readonly #backRow: HTMLElement | null;
  readonly #onClose?: (reason: MenuCloseReason) => void;
  readonly #windowWidth = window.innerWidth;

  constructor(
    app: App,
    items: readonly MenuItem[],
    options: PopupMenuOptions,
    parentMenu: PopupMenu | null = null,
  ) {
    this.#app = app;
    this.anchor = options.anchor;
    this.parentMenu = parentMenu;
    this.returnFocus = parentMenu ? null : findReturnFocus(app, options.anchor);
    this.#onClose = options.onClose;
    for (const item of items) this.#rows.set(buildRow(item), item);
    this.#backRow = parentMenu && app.layoutMode === 'phone' ? buildBackRow(options.label) : null;
    this.el = buildElement(
      'div.menu',
      {
        role: 'menu',
        tabindex: -1,
        'aria-label': options.label ?? 'Menu',
        onkeydown: (event: KeyboardEvent) => this.#onKeyDown(event),
        onpointermove: (event: PointerEvent) => this.#onPointerMove(event),
        onclick: (event: MouseEvent) => this.#choose(this.#rowAt(event.target)),
        oncontextmenu: (event: Event) => event.preventDefault(),
      },
      this.#backRow,
      [...this.#rows.keys()],
    );
    document.body.append(this.el);
    this.#place(options);
    if (parentMenu) {
      parentMenu.child = this;
    } else {
      openRoot = this;
      document.addEventListener('pointerdown', this.#onPointerDown, true);
      addEventListener('resize', this.#onResize);
    }
    this.#focusStart(options.focus ?? 'first');
  }

  close(reason: MenuCloseReason = 'close'): void {
    if (!this.el.isConnected) return;
    this.child?.close('sub');
    this.el.remove();
    if (this.parentMenu) {
      this.parentMenu.#clearChild();
    } else {
      openRoot = null;
      document.removeEventListener('pointerdown', this.#onPointerDown, true);
      removeEventListener('resize', this.#onResize);
      const { activeElement, body } = document;
      const focusIsNowhere = !activeElement || activeElement === body;
      if (focusIsNowhere && this.returnFocus?.isConnected) this.returnFocus.focus({ preventScroll: true });
    }
    this.#onClose?.(reason);
  }

  /** Closes this menu and all its parents. */
  closeAll(reason: MenuCloseReason = 'close'): void {
    this.close(reason);
    this.parentMenu?.closeAll(reason);
  }

  /** Moves the focus from the submenu to the row that opened it. */
  refocus(): void {
    const opener = this.#openerRow;
    this.#clearChild();
    (opener ?? this.#navigable()[0])?.focus();
  }

  get #openerRow(): HTMLElement | null {
    return this.el.querySelector('[aria-expanded="true"]');
  }

  #clearChild(): void {
    this.child = null;
    this.#openerRow?.setAttribute('aria-expanded', 'false');
  }

  #place({ x = 0, y = 0, above = false, anchor }: PopupMenuOptions): void {
    const area = menuArea(this.el);
    let top = above ? y - this.el.offsetHeight : y;
    if (anchor && (top < area.top || top + this.el.offsetHeight > area.bottom)) {
      [x, top] = this.#placeAround(anchor, x, area);
    }
    const { offsetWidth: width, offsetHeight: height } = this.el;
    const lastLeft = area.right - width;
    const lastTop = area.bottom - height;
    const beside = this.parentMenu ? this.parentMenu.el.offsetLeft + windowMargin - width : lastLeft;
    this.el.style.left = `${x > lastLeft ? Math.max(area.left, beside) : x}px`;
    this.el.style.top = `${Math.max(area.top, Math.min(top, lastTop))}px`;
  }

  /**
   * Returns the left and top of a menu that does not fit on the usual side of its anchor. It never covers the anchor,
   * or the click that is to close the menu would choose an item.
   */
  #placeAround(anchor: HTMLElement, x: number, area: MenuArea): [left: number, top: number] {
    const { left, right, top, bottom } = anchor.getBoundingClientRect();
    const { offsetWidth: width, offsetHeight: height } = this.el;
    const roomAbove = top - anchorGap - area.top;
    const roomBelow = area.bottom - bottom - anchorGap;
    const room = Math.max(roomAbove, roomBelow);
    const fitsRight = right + anchorGap + width <= area.right;
    const beside = fitsRight ? right + anchorGap : left - anchorGap - width;
    // A menu beside a button of the menu bar would cover the other buttons.
    if (height > room && beside >= area.left && !anchor.closest('[role="menubar"]')) return [beside, top];
    this.el.style.maxHeight = `${room}px`;
    return [x, room === roomBelow ? bottom + anchorGap : top - anchorGap - this.el.offsetHeight];
  }

  #navigable(): HTMLElement[] {
    return [...this.#rows]
      .filter(([, item]) => item.type === 'sub' || (item.type === 'cmd' && item.enabled !== false))
      .map(([row]) => row as HTMLElement);
  }

  #focusStart(focus: 'first' | 'last' | 'none'): void {
    const row = focus === 'none' ? undefined : this.#navigable().at(focus === 'first' ? 0 : -1);
    (row ?? this.el).focus({ preventScroll: !row });
  }

  #rowAt(target: EventTarget | null): HTMLElement | null {
    return (target as Element).closest<HTMLElement>('[role^="menuitem"]');
  }

  /** Activates a row, by a click, Enter or Space. */
  #choose(row: HTMLElement | null): void {
    const item = row && this.#rows.get(row);
    if (row && row === this.#backRow) this.#goBack('back');
    else if (item?.type === 'sub') this.#openSubmenu(row as HTMLElement, item, 'first');
    else if (item?.type === 'cmd') this.#activate(item);
  }

  #activate(item: CommandItem): void {
    if (item.enabled === false) return;
    this.closeAll('activate');
    if (item.run) item.run(this.#app);
    else if (item.id) this.#app.commands.run(item.id, item.args);
  }

  #openSubmenu(row: HTMLElement, item: SubmenuItem, focus: 'first' | 'none'): void {
    if (this.#openerRow === row && this.child) {
      if (focus === 'first') this.child.#focusStart(focus);
      return;
    }
    this.child?.close('sub');
    row.setAttribute('aria-expanded', 'true');
    const { right, top } = row.getBoundingClientRect();
    const place = { x: right - 2, y: top - 4 };
    const submenu = new PopupMenu(this.#app, item.items, { ...place, label: item.label, focus }, this);
    if (focus === 'first' || !submenu.#covers(row)) return;
    // Otherwise the next click would activate the item that has appeared under the pointer.
    this.#overlappingSubmenus.add(item);
    submenu.close('sub');
    row.focus({ preventScroll: true });
  }

  #covers(row: HTMLElement): boolean {
    const { left, right } = this.el.getBoundingClientRect();
    const covered = row.getBoundingClientRect();
    return left < covered.right - windowMargin && right > covered.left + windowMargin;
  }

  #onPointerMove(event: PointerEvent): void {
    const row = this.#rowAt(event.target);
    const item = row && this.#rows.get(row);
    if (!item || event.pointerType === 'touch' || this.#isMovingToSubmenu(event)) return;
    if (item.type === 'sub' && !this.#overlappingSubmenus.has(item)) {
      this.#openSubmenu(row, item, 'none');
    } else if (row !== document.activeElement && row !== this.#openerRow) {
      this.child?.close('sub');
      (row.ariaDisabled ? this.el : row).focus({ preventScroll: true });
    }
  }

  /** Whether the pointer is moving towards the open submenu, when it may cross other rows. */
  #isMovingToSubmenu({ movementX, movementY }: PointerEvent): boolean {
    if (!this.child) return false;
    const towards = this.child.el.offsetLeft > this.el.offsetLeft ? movementX : -movementX;
    return towards * 2 > Math.abs(movementY);
  }

  #onPointerDown = (event: PointerEvent): void => {
    const target = event.target as Element;
    if (target.closest('.menu') || this.anchor?.contains(target)) return;
    this.close('outside');
  };

  /** Closes the menu when the device is rotated. The on-screen keyboard changes only the height of the window. */
  #onResize = (): void => {
    if (window.innerWidth !== this.#windowWidth) this.close('outside');
  };

  #onKeyDown(event: KeyboardEvent): void {
    event.stopPropagation();
    const rows = this.#navigable();
    const index = rows.indexOf(document.activeElement as HTMLElement);
    const row = rows[index];
    switch (event.key) {
      case 'ArrowDown':
        rows[(index + 1) % rows.length]?.focus();
        break;
      case 'ArrowUp':
        rows.at(Math.max(index, 0) - 1)?.focus();
        break;
      case 'Home':
        rows[0]?.focus();
        break;
      case 'End':
        rows.at(-1)?.focus();
        break;
      case 'ArrowRight':
        if (row?.ariaHasPopup) this.#choose(row);
        else this.onNavigate?.(1);
        break;
      case 'ArrowLeft':
        if (this.parentMenu) this.#goBack('back');
        else this.onNavigate?.(-1);
        break;
      case 'Escape':
        if (this.parentMenu) this.#goBack('escape');
        else this.close('escape');
        break;
      case 'Enter':
      case ' ':
        this.#choose(row);
        break;
      case 'Tab':
        // The focus returns first, so that the Tab key continues from the element that opened the menu.
        this.closeAll('tab');
        return;
      default:
        if (event.key.length === 1 && !event.ctrlKey && !event.metaKey && !event.altKey) {
          this.#focusByLetter([...rows.slice(index + 1), ...rows.slice(0, index + 1)], event.key);
        }
        return;
    }
    event.preventDefault();
  }

  #goBack(reason: MenuCloseReason): void {
    this.parentMenu?.refocus();
    this.close(reason);
  }

  #focusByLetter(rows: readonly HTMLElement[], letter: string): void {
    const starts = (row: HTMLElement) => {
      const item = this.#rows.get(row) as CommandItem | SubmenuItem;
      return item.label.toLowerCase().startsWith(letter.toLowerCase());
    };
    rows.find(starts)?.focus();
  }
}

type MenuArea = Record<'left' | 'top' | 'right' | 'bottom', number>;

/** Returns the edges of the area that a menu can cover, inside of the camera and the system bars of phones. */
function menuArea(menu: HTMLElement): MenuArea {
  const style = getComputedStyle(menu);
  const inset = (edge: string) => Number.parseFloat(style.getPropertyValue(`--safe-${edge}`)) + windowMargin;
  return {
    left: inset('left'),
    top: inset('top'),
    right: window.innerWidth - inset('right'),
    bottom: window.innerHeight - inset('bottom'),
  };
}

function buildRow(item: MenuItem): HTMLElement {
  if (item.type === 'sep') return buildElement('div.menu-separator', { role: 'separator' });
  const { checked = null, enabled = true, shortcut = '', color, translate } = item.type === 'cmd' ? item : {};
  const isSubmenu = item.type === 'sub';
  return buildElement(
    'div.menu-row',
    {
      role: checked === null ? 'menuitem' : 'menuitemcheckbox',
      tabindex: -1,
      'aria-checked': checked === null ? null : String(checked),
      'aria-disabled': enabled ? null : 'true',
      'aria-haspopup': isSubmenu && 'menu',
      'aria-expanded': isSubmenu && 'false',
    },
    buildElement('span.menu-check', checked && createIcon('check', 14)),
    buildElement(
      'span.menu-label',
      { translate },
      color && buildElement('span.menu-color', { style: { background: color } }),
      item.label,
    ),
    buildElement('span.menu-shortcut', shortcut),
    buildElement('span.menu-arrow', isSubmenu && createIcon('chevron-right', 14)),
  );
}

/** On phones, a submenu covers its parent, and leaves no space for a click outside. */
function buildBackRow(label = ''): HTMLElement {
  return buildElement(
    'div.menu-row.menu-back',
    { role: 'menuitem', tabindex: -1, 'aria-label': `Back from ${label}` },
    buildElement('span.menu-check', createIcon('chevron-left', 14)),
    buildElement('span.menu-label', label),
  );
}

/** Selects the elements that open the main menu: the menu bar or, in small windows, a single button. */
export const mainMenuSelector = '[role="menubar"], .app-menu-button';

function findReturnFocus(app: App, anchor?: HTMLElement): HTMLElement | null {
  if (anchor?.closest(mainMenuSelector)) return app.focusTarget() ?? anchor;
  return document.activeElement as HTMLElement | null;
}
