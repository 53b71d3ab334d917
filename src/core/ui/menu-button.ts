import type { App } from '../app';
import { buildIconButton } from './icon-button';
import type { IconName } from './icons';
import { buildMenuItems, type MenuEntry, type MenuItem } from './menu-items';

export interface MenuButtonOptions {
  size?: number;
  title?: string;
  /** What the menu is called, where that is not the button's own label. */
  menuLabel?: string;
  /** How far left of the button the menu begins, in pixels. */
  shift?: number;
}

/** A glyph that opens a menu below itself. The menu is built anew each time. */
export function buildMenuButton(
  app: App,
  icon: IconName,
  label: string,
  menu: readonly MenuEntry[] | (() => readonly MenuItem[]),
  { size, title, menuLabel, shift = 0 }: MenuButtonOptions = {},
): HTMLButtonElement {
  const button = buildIconButton(icon, label, {
    size,
    title,
    'aria-haspopup': 'menu',
    onclick() {
      const { left, bottom } = button.getBoundingClientRect();
      const items = typeof menu === 'function' ? menu() : buildMenuItems(app, menu);
      app.openMenu(items, {
        x: left - shift,
        y: bottom + 2,
        anchor: button,
        label: menuLabel ?? button.ariaLabel!,
      });
    },
  });
  return button;
}
