import type { App } from '../app';
import { toolbarWorkspaceNames } from '../dock/workspace-places';
import { buildElement } from '../ui/element';
import { createIcon } from '../ui/icons';
import { buildMenuItems } from '../ui/menu';
import './workspace-tabs.css';

const workspaceMenu = ['workspace.reset', 'workspace.saveChanges', 'workspace.saveAs', '-', 'workspace.edit'];

/** The chosen few workspaces as tabs, with a menu on the current one, and a button for all of them. */
export function createWorkspaceTabs(app: App) {
  const tabs = buildElement('div.tabs', { role: 'tablist', 'aria-label': 'Workspaces' });
  const allButton = iconButton('chevrons-right', 16, 'All workspaces', 'Workspaces', () => {
    const { left, bottom } = allButton.getBoundingClientRect();
    app.openMenu(app.workspaceMenuItems?.({ overflow: true }) ?? [], {
      x: left - 160,
      y: bottom + 2,
      anchor: allButton,
      label: 'Workspaces',
    });
  });

  function createTab(name: string, current: string) {
    const selected = name === current;
    const tab = buildElement(
      'button.tab',
      {
        type: 'button',
        role: 'tab',
        'aria-selected': String(selected),
        tabIndex: selected ? 0 : -1,
        onclick: () => selected || app.setWorkspace(name),
      },
      name,
    );
    return selected ? [tab, createMenuButton(name)] : tab;
  }

  function createMenuButton(name: string): HTMLElement {
    const button = iconButton('menu', 14, `${name} workspace menu`, 'Workspace menu', () => {
      const { left, bottom } = button.getBoundingClientRect();
      app.openMenu(buildMenuItems(app, workspaceMenu), {
        x: left,
        y: bottom + 2,
        anchor: button,
        label: `${name} workspace`,
      });
    });
    return button;
  }

  let shown = '';
  return {
    el: buildElement('div.workspaces', tabs, allButton),
    update() {
      const current = app.prefs.get('workspace');
      const names = [...new Set([...toolbarWorkspaceNames(app), current])];
      const next = JSON.stringify([names, current]);
      if (next === shown) return;
      shown = next;
      tabs.replaceChildren(...names.flatMap((name) => createTab(name, current)));
    },
  };
}

function iconButton(
  icon: string,
  size: number,
  label: string,
  title: string,
  onclick: () => void,
): HTMLElement {
  return buildElement(
    'button.icon-button',
    { type: 'button', title, 'aria-label': label, 'aria-haspopup': 'menu', onclick },
    createIcon(icon, size),
  );
}
