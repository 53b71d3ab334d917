import type { App } from '../app';
import { mainMenu } from '../main-menu';
import { buildElement } from '../ui/element';
import { createAppIcon, createIcon } from '../ui/icons';
import { buildMenuItems } from '../ui/menu';
import { createMenuBar } from '../ui/menu-bar';
import './app-bar.css';

/** The window's first row: the name, the menus, and what is open. */
export function createAppBar(app: App) {
  const menuButton = buildElement(
    'button.icon-button.app-menu-button',
    {
      type: 'button',
      title: 'Menu',
      'aria-label': 'Menu',
      'aria-haspopup': 'menu',
      onclick() {
        const { left, bottom } = menuButton.getBoundingClientRect();
        app.openMenu(buildMenuItems(app, [...mainMenu]), {
          x: left,
          y: bottom + 2,
          anchor: menuButton,
          label: 'Application menu',
        });
      },
    },
    createIcon('menu', 18),
  );
  const title = buildElement('div.document-title');
  const el = buildElement('header.app-bar', [
    menuButton,
    buildElement('div.app-name', createAppIcon(20), 'Quavelle'),
    createMenuBar(app, mainMenu),
    title,
  ]);
  return {
    el,
    update() {
      const { active } = app;
      const name = active ? `${active.name}${active.dirty ? ' *' : ''}` : '';
      title.textContent = name;
      title.title = name;
      document.title = name ? `${name} - Quavelle` : 'Quavelle';
    },
  };
}
