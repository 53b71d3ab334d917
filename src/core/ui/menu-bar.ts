import type { App } from '../app';
import { buildElement } from './element';
import { openPopupMenu, type PopupMenu, type PopupMenuOptions } from './menu';
import './menu-bar.css';
import { buildMenuItems, type MenuEntry } from './menu-items';

/** The menu bar. Each menu is built when it opens, so that it shows the current state. */
export function createMenuBar(
  app: App,
  menus: readonly { label: string; submenu: MenuEntry[] }[],
): HTMLElement {
  let openMenu: PopupMenu | null = null;
  let openIndex = -1;

  const open = (index: number, focus: PopupMenuOptions['focus'] = 'first') => {
    openMenu?.close('switch');
    const button = buttons[index];
    const { left, bottom } = button.getBoundingClientRect();
    button.ariaExpanded = 'true';
    openIndex = index;
    openMenu = openPopupMenu(app, buildMenuItems(app, menus[index].submenu), {
      x: left,
      y: bottom + 2,
      anchor: button,
      label: menus[index].label,
      focus,
      onClose(reason) {
        button.ariaExpanded = 'false';
        openMenu = null;
        openIndex = -1;
        if (reason === 'escape') focusButton(index);
      },
    });
    openMenu.onNavigate = (step) => open(neighbour(index, step));
  };

  const neighbour = (index: number, step: number) => (index + step + menus.length) % menus.length;

  const focusButton = (index: number) => {
    buttons.forEach((button, at) => {
      button.tabIndex = at === index ? 0 : -1;
    });
    buttons[index].focus();
  };

  const onKeyDown = (event: KeyboardEvent, index: number) => {
    if (event.key === 'ArrowRight') focusButton(neighbour(index, 1));
    else if (event.key === 'ArrowLeft') focusButton(neighbour(index, -1));
    else if (event.key === 'ArrowUp') open(index, 'last');
    else if (['ArrowDown', 'Enter', ' '].includes(event.key)) open(index);
    else return;
    event.preventDefault();
    event.stopPropagation();
  };

  const buttons = menus.map(({ label }, index) =>
    buildElement(
      'button.menu-bar-button',
      {
        type: 'button',
        role: 'menuitem',
        tabIndex: index === 0 ? 0 : -1,
        'aria-haspopup': 'menu',
        'aria-expanded': 'false',
        onclick: () => (openIndex === index ? openMenu?.close('toggle') : open(index)),
        onpointerenter({ pointerType }: PointerEvent) {
          if (openMenu && openIndex !== index && pointerType !== 'touch') open(index, 'none');
        },
        onkeydown: (event: KeyboardEvent) => onKeyDown(event, index),
      },
      label,
    ),
  );
  return buildElement('div.menu-bar', { role: 'menubar', 'aria-label': 'Application menu' }, buttons);
}
