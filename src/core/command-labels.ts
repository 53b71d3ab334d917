import { mainMenu } from './main-menu';
import type { MenuEntry } from './ui/menu-items';

let submenus: Map<string, string> | undefined;

/**
 * The label of a command outside of its menu. If that is unclear alone, such as "Layered", the submenu comes first:
 * "Waveform Channels > Layered".
 */
export function commandDisplayLabel(id: string, label: string): string {
  submenus ??= findSubmenus();
  const name = label.replace(/\.\.\.$/, '');
  const submenu = submenus.get(id);
  if (!submenu || id.startsWith('fx.')) return name;
  const [firstWord] = submenu.toLowerCase().split(' ');
  return name.toLowerCase().includes(firstWord) ? name : `${submenu} > ${name}`;
}

/** Maps each command to the label of the first submenu that contains it. Empty: a top-level menu. */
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
