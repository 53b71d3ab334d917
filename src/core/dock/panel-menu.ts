import { buildMenuItems, type MenuEntry, type MenuItem } from '../ui/menu-items';
import type { Dock } from './dock';
import type { LayoutGroup } from './layout';

/** The menu of a panel group: the active panel's own items, then those for closing and maximizing. */
export function panelMenuItems(dock: Dock, group: LayoutGroup): MenuItem[] {
  const { app } = dock;
  const active = group.a!;
  const closable = (id: string) => app.panels.get(id)?.closable !== false;
  const others = group.tabs.filter((id) => id !== active);
  const own: MenuEntry[] = app.panels.get(active)?.menu?.(app) ?? [];
  return buildMenuItems(app, [
    ...own,
    '-',
    { label: 'Close Panel', enabled: closable(active), run: () => dock.closePanel(active) },
    {
      label: 'Close Other Panels in Group',
      enabled: others.length > 0,
      run: () => dock.closePanels(others.filter(closable)),
    },
    {
      label: 'Close Panel Group',
      enabled: group.tabs.every(closable),
      run: () => dock.closePanels(group.tabs),
    },
    '-',
    {
      label: dock.maximized === group ? 'Restore Frame Size' : 'Maximize Frame',
      shortcut: app.commands.shortcutLabel('window.maximize'),
      run: () => dock.toggleMaximize(group),
    },
  ]);
}
