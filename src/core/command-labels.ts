import { mainMenu } from './main-menu';
import type { MenuEntry } from './ui/menu-items';

let submenus: Map<string, string> | undefined;

/**
 * A command's name where its menu is not in sight: "Layered" alone says nothing, "Waveform Channels >
 * Layered" does.
 */
export function commandDisplayLabel(id: string, label: string): string {
  submenus ??= findSubmenus();
  const name = label.replace(/\.\.\.$/, '');
  const submenu = submenus.get(id);
  if (!submenu || id.startsWith('fx.')) return name;
  const [firstWord] = submenu.toLowerCase().split(' ');
  return name.toLowerCase().includes(firstWord) ? name : `${submenu} > ${name}`;
}

/** The label of the submenu in which a command first stands; empty when it stands in a main menu. */
function findSubmenus(): Map<string, string> {
  const found = new Map<string, string>();
  const walk = (entries: readonly MenuEntry[], submenu: string) => {
    for (const entry of entries) {
      if (typeof entry === 'string') {
        if (!found.has(entry)) found.set(entry, submenu);
      } else if ('submenu' in entry) {
        walk(entry.submenu, entry.label);
      }
    }
  };
  for (const menu of mainMenu) walk(menu.submenu, '');
  return found;
}
