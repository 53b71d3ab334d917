import type { App } from '../app';
import { workspaceMenuItems } from '../dock/workspace-commands';
import { toolbarWorkspaceNames } from '../dock/workspace-places';
import { buildElement } from '../ui/element';
import { buildMenuButton } from '../ui/menu-button';
import { tabForKey } from '../ui/tab-keys';
import './workspace-tabs.css';

const workspaceMenu = ['workspace.reset', 'workspace.saveChanges', 'workspace.saveAs', '-', 'workspace.edit'];

/** The tabs of the toolbar's workspaces, with a menu on the current one, and a button for all workspaces. */
export function createWorkspaceTabs(app: App) {
  const tabs = buildElement('div.tabs', { role: 'tablist', 'aria-label': 'Workspaces' });
  const allButton = buildMenuButton(
    app,
    'chevrons-right',
    'All workspaces',
    () => workspaceMenuItems(app, { overflow: true }),
    { title: 'Workspaces', menuLabel: 'Workspaces', shift: 160 },
  );

  let names: string[] = [];
  let shown = '';

  function createTab(name: string, current: string) {
    const selected = name === current;
    const tab = buildElement(
      'button.tab',
      {
        type: 'button',
        role: 'tab',
        'aria-selected': String(selected),
        tabIndex: selected ? 0 : -1,
        title: name,
        onclick: () => selected || app.setWorkspace(name),
        onkeydown: (event: KeyboardEvent) => {
          const target = tabForKey(event, names.indexOf(name), names.length);
          if (target !== undefined) app.setWorkspace(names[target]);
        },
      },
      name,
    );
    return selected ? [tab, createMenuButton(name)] : tab;
  }

  function createMenuButton(name: string): HTMLElement {
    return buildMenuButton(app, 'menu', `${name} workspace menu`, workspaceMenu, {
      size: 14,
      title: 'Workspace menu',
      menuLabel: `${name} workspace`,
    });
  }

  return {
    el: buildElement('div.workspaces', tabs, allButton),
    update() {
      const current = app.prefs.get('workspace');
      names = [...new Set([...toolbarWorkspaceNames(app), current])];
      const next = JSON.stringify([names, current]);
      if (next === shown) return;
      shown = next;
      const focused = tabs.querySelector('.tab:focus');
      const byKeys = focused?.matches(':focus-visible');
      tabs.replaceChildren(...names.flatMap((name) => createTab(name, current)));
      if (byKeys) tabs.querySelector<HTMLElement>('[aria-selected=true]')?.focus();
      else if (focused) app.focusTarget()?.focus({ preventScroll: true });
    },
  };
}
