import type { App } from '../app';
import type { Command } from '../command';
import { promptText } from '../ui/dialog';
import { buildMenuItems, type MenuEntry, type MenuItem } from '../ui/menu-items';
import { checkWorkspaceName } from './workspace-edits';
import { hiddenWorkspaceNames, orderedWorkspaceNames } from './workspace-places';

/**
 * Registers the commands for choosing, saving and editing workspaces. They are disabled in narrow windows, which have
 * fixed layouts.
 */
export function registerWorkspaceCommands(app: App): void {
  app.commands.register([
    ...workspaceCommands.map((command) => ({ ...command, enabled: hasWorkspaces })),
    ...[1, 2, 3, 4, 5, 6, 7, 8, 9].map(selectCommand),
  ]);
}

const workspaceCommands: readonly Command[] = [
  {
    id: 'workspace.saveChanges',
    label: 'Save Changes to this Workspace',
    run(app) {
      const name = app.prefs.get('workspace');
      storeLayout(app, 'savedLayouts', name);
      app.setStatus(`Saved the layout of "${name}"`);
    },
  },
  { id: 'workspace.saveAs', label: 'Save as New Workspace...', run: saveNewWorkspace },
  {
    id: 'workspace.edit',
    label: 'Edit Workspaces...',
    once: true,
    run: async (app) => (await import('./edit-workspaces')).editWorkspaces(app),
  },
  {
    id: 'workspace.reset',
    label: 'Reset to Saved Layout',
    run: (app) => app.setWorkspace(app.prefs.get('workspace'), { reset: true }),
  },
];

function selectCommand(number: number): Command {
  const nameIn = (app: App) => orderedWorkspaceNames(app)[number - 1];
  return {
    id: `workspace.select${number}`,
    label: (app) => (nameIn(app) ? `Workspace ${number}: ${nameIn(app)}` : `Workspace ${number}`),
    enabled: (app) => app.layoutMode === 'desktop' && nameIn(app),
    checked: (app) => nameIn(app) === app.prefs.get('workspace'),
    run: (app) => app.setWorkspace(nameIn(app)),
  };
}

async function saveNewWorkspace(app: App): Promise<void> {
  const names = orderedWorkspaceNames(app);
  const text = await promptText({
    title: 'New Workspace',
    label: 'Name:',
    value: `${app.prefs.get('workspace')} Copy`,
    confirm: 'Save',
    validate: (entered) => checkWorkspaceName(entered, names),
  });
  if (text === null) return;
  const name = text.trim();
  storeLayout(app, 'customWorkspaces', name);
  app.prefs.set('workspaceOrder', [...names, name]);
  app.setWorkspace(name, { reset: true });
  app.setStatus(`Saved workspace "${name}"`);
}

function storeLayout({ dock, prefs }: App, key: 'savedLayouts' | 'customWorkspaces', name: string): void {
  if (dock) prefs.set(key, { ...prefs.get(key), [name]: dock.layout });
}

/** The menu of all workspaces and their commands. `overflow` leaves out the hidden ones. */
export function workspaceMenuItems(app: App, { overflow = false } = {}): MenuItem[] {
  const current = app.prefs.get('workspace');
  const hidden = overflow ? hiddenWorkspaceNames(app) : [];
  const workspaces = orderedWorkspaceNames(app)
    .filter((name) => name === current || !hidden.includes(name))
    .map(
      (name): MenuEntry => ({
        label: name,
        checked: name === current,
        enabled: hasWorkspaces(app),
        run: () => app.setWorkspace(name),
      }),
    );
  return buildMenuItems(app, [
    ...workspaces,
    '-',
    'workspace.reset',
    'workspace.saveChanges',
    'workspace.saveAs',
    '-',
    'workspace.edit',
  ]);
}

function hasWorkspaces({ dock, layoutMode }: App): boolean {
  return dock !== null && layoutMode === 'desktop';
}
