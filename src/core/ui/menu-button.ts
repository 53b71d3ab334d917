import type { App } from '../app';
import { buildIconButton } from './icon-button';
import type { IconName } from './icons';
import { buildMenuItems, type MenuEntry, type MenuItem } from './menu-items';

export interface MenuButtonOptions {
  size?: number;
  title?: string;
  /** The label of the menu. Default: that of the button. */
  menuLabel?: string;
  /** The distance of the menu's left edge from that of the button, in pixels to the left. */
  shift?: number;
}

/** An icon button that opens a menu below itself. The menu is rebuilt each time. */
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
