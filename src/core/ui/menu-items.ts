import type { App } from '../app';

/**
 * How menus are described: command ids, "-" for a separator, and a few kinds of records. They become
 * `MenuItem`s when the menu opens, so labels, keys and check marks are always current.
 */
export type MenuEntry =
  | string
  | { expand(app: App): MenuEntry[] }
  | { id: string; label?: string }
  | { label: string; submenu: MenuEntry[] }
  | { label: string; items(app: App): MenuItem[] }
  | {
      label: string;
      run(app: App): unknown;
      enabled?: boolean;
      checked?: boolean;
      shortcut?: string;
    };

/** A row of an open menu. */
export type MenuItem =
  | { type: 'sep' }
  | { type: 'sub'; label: string; items: MenuItem[] }
  | {
      type: 'cmd';
      /** The command to run, unless `run` is given. */
      id?: string;
      label: string;
      shortcut?: string;
      enabled?: boolean;
      /** Null or absent: the row has no check box. */
      checked?: boolean | null;
      run?(app: App): unknown;
    };
