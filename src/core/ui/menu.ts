import type { App } from '../app';
import type { MenuEntry, MenuItem } from './menu-items';

export type MenuCloseReason =
  'close' | 'sub' | 'activate' | 'escape' | 'tab' | 'back' | 'outside' | 'switch' | 'toggle' | 'search';

export interface PopupMenuOptions {
  x?: number;
  y?: number;
  /** The element that opened the menu. */
  anchor?: HTMLElement;
  onClose?(reason: MenuCloseReason): void;
  label?: string;
  focus?: 'first' | 'last' | 'none';
  /** Opens upwards from `y`. */
  above?: boolean;
}

export interface PopupMenu {
  readonly el: HTMLElement;
  close(reason?: MenuCloseReason): void;
}

export function openPopupMenu(_app: App, _items: MenuItem[], _options?: PopupMenuOptions): PopupMenu {
  throw new Error('Menus are not built yet');
}

export function buildMenuItems(_app: App, _entries: MenuEntry[]): MenuItem[] {
  return [];
}

export function openContextMenu(
  _app: App,
  _entries: MenuEntry[],
  _x: number,
  _y: number,
  _label = 'Context menu',
): PopupMenu | null {
  return null;
}
