import type { App } from '../app';
import type { CommandArguments } from '../command';

/**
 * An entry in the definition of a menu: a command id, "-" for a separator, or one of a few records. Entries become
 * `MenuItem`s when the menu opens, so that labels, shortcuts and check marks are up to date.
 */
export type MenuEntry =
  | string
  | { expand(app: App): MenuEntry[] }
  | { id: string; label?: string; args?: CommandArguments }
  | { label: string; submenu: MenuEntry[] }
  | { label: string; items(app: App): MenuItem[] }
  | {
      label: string;
      run(app: App): unknown;
      enabled?: boolean;
      checked?: boolean;
      shortcut?: string;
      translate?: 'no';
    };

/** A row of an open menu. */
export type MenuItem = { type: 'sep' } | SubmenuItem | CommandItem;

export interface SubmenuItem {
  type: 'sub';
  label: string;
  items: MenuItem[];
}

export interface CommandItem {
  type: 'cmd';
  /** The command to run, unless `run` is given. */
  id?: string;
  args?: CommandArguments;
  label: string;
  shortcut?: string;
  enabled?: boolean;
  /** Null or absent: the item can't be checked. */
  checked?: boolean | null;
  /** A colour swatch before the label. */
  color?: string;
  /** "no" for names of files, which browsers must not translate. */
  translate?: 'no';
  run?(app: App): unknown;
}

/** Builds the items of a menu for the current state. Commands that no feature has registered are left out. */
export function buildMenuItems(app: App, entries: readonly MenuEntry[]): MenuItem[] {
  return tidySeparators(entries.flatMap((entry) => buildEntry(app, entry)));
}

/** Removes disabled items, for context menus. */
export function pruneMenu(items: readonly MenuItem[]): MenuItem[] {
  return tidySeparators(
    items.flatMap((item): MenuItem[] => {
      if (item.type === 'cmd') return item.enabled === false ? [] : [item];
      if (item.type === 'sep') return [item];
      const inner = pruneMenu(item.items);
      return inner.length > 0 ? [{ ...item, items: inner }] : [];
    }),
  );
}

/**
 * Splits a long list into alphabetical groups, such as "A–C". The items of a letter stay together; otherwise, a group
 * has at most `maximum` items.
 */
export function groupAlphabetically<Item extends { label: string }>(
  items: readonly Item[],
  maximum = 14,
): { label: string; items: Item[] }[] {
  const sorted = items.toSorted((one, other) => one.label.localeCompare(other.label));
  const initial = ({ label }: Item) => label.charAt(0).toUpperCase() || '#';
  const groups: { first: string; last: string; items: Item[] }[] = [];
  for (const letter of new Set(sorted.map(initial))) {
    const bucket = sorted.filter((item) => initial(item) === letter);
    const group = groups.at(-1);
    if (group && group.items.length + bucket.length <= maximum) {
      group.items.push(...bucket);
      group.last = letter;
    } else {
      groups.push({ first: letter, last: letter, items: bucket });
    }
  }
  return groups.map(({ first, last, items }) => ({
    label: first === last ? first : `${first}–${last}`,
    items,
  }));
}

function buildEntry(app: App, entry: MenuEntry): MenuItem[] {
  if (entry === '-') return [{ type: 'sep' }];
  if (typeof entry === 'string') return buildCommandItem(app, entry);
  if ('expand' in entry) return entry.expand(app).flatMap((inner) => buildEntry(app, inner));
  if ('id' in entry) return buildCommandItem(app, entry.id, entry);
  if ('submenu' in entry) {
    const items = buildMenuItems(app, entry.submenu);
    return items.length > 0 ? [{ type: 'sub', label: entry.label, items }] : [];
  }
  if ('items' in entry) {
    const items = tidySeparators(entry.items(app));
    const none: MenuItem = { type: 'cmd', label: 'None', enabled: false };
    return [{ type: 'sub', label: entry.label, items: items.length > 0 ? items : [none] }];
  }
  return [{ type: 'cmd', enabled: true, ...entry }];
}

function buildCommandItem(
  { commands }: App,
  id: string,
  { label = commands.label(id), args }: { label?: string; args?: CommandArguments } = {},
): MenuItem[] {
  const command = commands.get(id);
  if (!command) return [];
  return [
    {
      type: 'cmd',
      id,
      ...(args && { args }),
      label,
      shortcut: commands.shortcutLabel(id),
      enabled: commands.isEnabled(id, args),
      checked: command.checked ? commands.isChecked(id, args) : null,
    },
  ];
}

/** Removes separators at the beginning, at the end and beside another. */
function tidySeparators(items: readonly MenuItem[]): MenuItem[] {
  const separates = (item?: MenuItem) => !item || item.type === 'sep';
  const tidy = items.filter((item, index) => item.type !== 'sep' || !separates(items[index - 1]));
  return separates(tidy.at(-1)) ? tidy.slice(0, -1) : tidy;
}
