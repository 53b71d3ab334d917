import type { App } from '../app';
import { mainMenu } from '../main-menu';
import { buildElement } from '../ui/element';
import { createAppIcon } from '../ui/icons';
import { createMenuBar } from '../ui/menu-bar';
import { buildMenuButton } from '../ui/menu-button';
import { buildMenuItems } from '../ui/menu-items';
import './app-bar.css';

/** The first row of the window: the name, the menus and the title of the active document. */
export function createAppBar(app: App) {
  const menus = mainMenu.filter(({ submenu }) => buildMenuItems(app, submenu).length > 0);
  const menuButton = buildMenuButton(app, 'menu', 'Menu', menus, {
    size: 18,
    menuLabel: 'Application menu',
  });
  menuButton.classList.add('app-menu-button');
  const title = buildElement('div.document-title', { translate: 'no' });
  const el = buildElement('header.app-bar', [
    menuButton,
    buildElement('div.app-name', createAppIcon(20), buildElement('span', 'Quavelle')),
    createMenuBar(app, menus),
    title,
    app.createAccountButton?.(),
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
