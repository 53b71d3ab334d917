import type { App } from './app';
import type { MenuItem } from './ui/menu-items';

type Submenu = (app: App) => MenuItem[];

const nothing: Submenu = () => [];

/** Submenus of the main menu whose items only a feature knows. Each sets its own at start-up. */
export const submenus = {
  recentMenuItems: nothing,
  channelMenuItems: nothing,
  insertSessionMenuItems: nothing,
  favoriteMenuItems: nothing,
};
