import type { App } from '../app';
import { buildElement } from '../ui/element';
import { commandButtonRow, refreshCommandButtons } from './command-buttons';
import { createCommandSearch } from './command-search';
import { LowWindowBar } from './low-window-bar';
import { createEditorSwitch, displayButtons, toolButtons } from './tool-buttons';
import './toolbar.css';
import { createWorkspaceTabs } from './workspace-tabs';

/**
 * The second row of the window: editors, displays and tools at the left, workspaces and the command search at the
 * right.
 */
export function createToolbar(app: App) {
  const editorSwitch = createEditorSwitch(app);
  const displays = commandButtonRow(app, displayButtons).list;
  const tools = commandButtonRow(app, toolButtons).list;
  const workspaces = createWorkspaceTabs(app);
  const lowBar = new LowWindowBar(app);
  const group = (label: string, buttons: HTMLElement[]) =>
    buildElement('div.toolbar-group', { role: 'group', 'aria-label': label }, buttons);
  const el = buildElement('div.main-toolbar', { role: 'toolbar', 'aria-label': 'Main toolbar' }, [
    lowBar.el,
    editorSwitch.el,
    group('Display', displays),
    group('Tools', tools),
    buildElement('div.spacer'),
    workspaces.el,
    createCommandSearch(app),
  ]);
  return {
    el,
    update() {
      editorSwitch.update();
      refreshCommandButtons(app, [...displays, ...tools]);
      workspaces.update();
      lowBar.update();
    },
  };
}
