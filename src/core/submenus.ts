import type { App } from './app';
import type { MenuItem } from './ui/menu-items';

type Submenu = (app: App) => MenuItem[];

const nothing: Submenu = () => [];

/** Providers of the main menu's dynamic submenus. Each is set by its feature at start-up. */
export const submenus = {
  recentMenuItems: nothing,
  channelMenuItems: nothing,
  insertSessionMenuItems: nothing,
  favoriteMenuItems: nothing,
};
