import { commandDisplayLabel } from '../../core/command-labels';
import type { CommandRegistry } from '../../core/commands';
import { formatShortcut, isReservedShortcut } from '../../core/shortcuts';
import { buildElement } from '../../core/ui/element';
import { createIcon } from '../../core/ui/icons';
import { rowForArrowKey } from '../../core/ui/table/row-selection';
import { commandCategory, groupByCategory } from './categories';

export interface TreeActions {
  select(id: string, options?: { focus?: boolean }): void;
  /** Waits for a key press that replaces the shortcut at `index`. */
  capture(id: string, index: number): void;
}

interface TreeEntry {
  readonly id: string;
  readonly label: string;
  readonly category: string;
}

const reservedHint =
  'The browser keeps this key, so it only works where the browser passes it on. Click to change it.';

/** A tree of all commands by category, with their shortcuts. */
export function createCommandTree(commands: CommandRegistry, { select, capture }: TreeActions) {
  const entries: TreeEntry[] = [...commands.commands.keys()]
    .map((id) => ({
      id,
      label: commandDisplayLabel(id, commands.label(id)),
      category: commandCategory(id),
    }))
    .sort((a, b) => a.category.localeCompare(b.category) || a.label.localeCompare(b.label));
  const expanded = new Set<string>();
  /** Cached rows, with the shortcuts that they show. Most of them appear again while the user searches. */
  const rowCache = new Map<string, { readonly el: HTMLElement; readonly keys: string }>();
  let selected: string | null = null;
  let query = '';

  const search = buildElement('input', {
    type: 'search',
    placeholder: 'Search commands or keys',
    'aria-label': 'Search commands or keys',
    oninput() {
      query = search.value.trim().toLowerCase();
      refresh(selected);
    },
    onkeydown(event: KeyboardEvent) {
      if (event.key !== 'ArrowDown') return;
      event.preventDefault();
      const first = rows()[0]?.dataset.command;
      if (first) select(first, { focus: true });
    },
  });
  const list = buildElement('div.tree', { role: 'tree', 'aria-label': 'Commands' });
  const heading = buildElement('div.tree-heading', buildElement('span', 'Command'), 'Shortcuts');
  const el = buildElement('div.command-tree', search, heading, list);

  const rows = () => [...list.querySelectorAll<HTMLElement>('[data-command]')];
  const rowOf = (id: string) => rows().find(({ dataset }) => dataset.command === id);

  function matches({ id, label, category }: TreeEntry): boolean {
    if (!query) return true;
    const keys = commands.keysFor(id).flatMap((key) => [formatShortcut(key), key]);
    return [label, category, ...keys].some((text) => text.toLowerCase().includes(query));
  }

  function buildGroup(category: string, found: readonly TreeEntry[]): HTMLElement[] {
    const isOpen = Boolean(query) || expanded.has(category);
    const toggle = () => {
      if (!expanded.delete(category)) expanded.add(category);
      refresh(selected);
    };
    const row = buildElement(
      'button.group-row',
      { type: 'button', role: 'treeitem', 'aria-expanded': String(isOpen), onclick: toggle },
      createIcon(isOpen ? 'chevron-down' : 'chevron-right', 14),
      buildElement('span', category),
      buildElement('span.count', found.length),
    );
    return [row, ...(isOpen ? found.map(rowFor) : [])];
  }

  function rowFor(entry: TreeEntry): HTMLElement {
    const { id } = entry;
    const keys = `${commands.overrides.has(id)} ${commands.keysFor(id).join(' ')}`;
    let row = rowCache.get(id);
    if (row?.keys !== keys) {
      row = { el: buildRow(entry), keys };
      rowCache.set(id, row);
    }
    const tabIndex = id === selected ? 0 : -1;
    // Only the buttons of the selected row can be reached by Tab.
    if (row.el.tabIndex !== tabIndex) {
      for (const part of [row.el, ...row.el.querySelectorAll<HTMLElement>('.chip')]) part.tabIndex = tabIndex;
    }
    row.el.setAttribute('aria-selected', String(id === selected));
    return row.el;
  }

  function buildRow({ id, label }: TreeEntry): HTMLElement {
    const chips = commands.keysFor(id).map((key, index) => {
      const reserved = isReservedShortcut(key);
      return buildElement(
        'button',
        {
          class: reserved ? 'chip reserved' : 'chip',
          type: 'button',
          tabindex: -1,
          title: reserved ? reservedHint : 'Click, then press the new keys',
          'aria-label': `Change shortcut ${formatShortcut(key)} of ${label}`,
          onclick: () => capture(id, index),
        },
        formatShortcut(key),
      );
    });
    const add = buildElement(
      'button.chip.add',
      {
        type: 'button',
        tabindex: -1,
        title: 'Add a shortcut',
        'aria-label': `Add a shortcut to ${label}`,
        onclick: () => capture(id, chips.length),
      },
      createIcon('plus', 12),
    );
    const changed = commands.overrides.has(id);
    const dot = changed && buildElement('span.changed', { title: 'Changed from the default' }, '•');
    return buildElement(
      'div.command-row',
      {
        role: 'treeitem',
        tabindex: -1,
        dataset: { command: id },
        onclick: () => id !== selected && select(id),
      },
      buildElement('span.label', label, dot),
      buildElement('span.chips', chips, add),
    );
  }

  list.addEventListener('keydown', (event) => {
    const row = event.target as HTMLElement;
    const { command } = row.dataset;
    if (!command) return;
    const next = rowForArrowKey(event.key, rows(), row);
    if (event.key === 'Enter') capture(command, 0);
    else if (next) select(next.dataset.command!, { focus: true });
    else return;
    event.preventDefault();
  });

  function refresh(id: string | null): void {
    selected = id;
    const groups = groupByCategory(entries.filter(matches));
    const { scrollTop } = list;
    const { activeElement } = document;
    const hadFocus = list.contains(activeElement);
    list.replaceChildren(...[...groups].flatMap(([category, found]) => buildGroup(category, found)));
    if (groups.size === 0) list.append(buildElement('div.empty-state', 'No matching commands.'));
    list.scrollTop = scrollTop;
    if (hadFocus && list.contains(activeElement)) {
      (activeElement as HTMLElement).focus({ preventScroll: true });
    }
  }

  // Renders all rows while idle, since the first search shows hundreds of them.
  const uncached = [...entries];
  const prerenderRows = (idle: IdleDeadline) => {
    while (uncached.length > 0 && idle.timeRemaining() > 1) rowFor(uncached.pop()!);
    if (uncached.length > 0) requestIdleCallback(prerenderRows);
  };
  globalThis.requestIdleCallback?.(prerenderRows);

  return {
    el,
    refresh,
    /** Clears the search or expands the category if they hide a command. */
    reveal(id: string): void {
      const entry = entries.find((candidate) => candidate.id === id)!;
      if (query && !matches(entry)) search.value = query = '';
      if (!query) expanded.add(entry.category);
    },
    show(id: string, { focus = false, middle = false } = {}): void {
      const row = rowOf(id);
      row?.scrollIntoView({ block: middle ? 'center' : 'nearest' });
      if (focus) row?.focus({ preventScroll: true });
    },
    /** Marks a shortcut as waiting for a key press, until the next refresh. */
    showCapture(id: string, index: number): void {
      const chip = rowOf(id)?.querySelectorAll<HTMLElement>('.chip')[index];
      chip?.classList.add('capturing');
      chip?.replaceChildren('Press keys…');
      rowCache.delete(id);
    },
  };
}
