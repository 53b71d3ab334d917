import type { App } from '../app';
import type { WorkspacePlaces } from './workspace-places';

/** A renamed workspace, or a deleted one if `to` is null. */
export interface WorkspaceEdit {
  readonly name: string;
  readonly to: string | null;
}

const maxNameLength = 40;

/** Validates the name of a workspace. Returns an error message, or null. */
export function checkWorkspaceName(text: string, others: readonly string[]): string | null {
  const name = text.trim();
  if (!name) return 'Enter a name.';
  if (name.length > maxNameLength) return `Use ${maxNameLength} characters or fewer.`;
  const taken = others.some((other) => other.toLowerCase() === name.toLowerCase());
  return taken ? 'A workspace with that name already exists.' : null;
}

/** Applies renames and deletions in their order, stores the arrangement, and activates the current workspace. */
export function saveWorkspaceEdits(
  app: App,
  edits: readonly WorkspaceEdit[],
  { bar, overflow, hidden }: WorkspacePlaces,
): void {
  const { prefs } = app;
  const names = [...bar, ...overflow, ...hidden];
  const current = nameAfterEdits(prefs.get('workspace'), edits) ?? names[0];
  const before = app.workspaceNames();
  for (const key of ['customWorkspaces', 'layouts', 'savedLayouts'] as const) {
    const layouts = Object.entries(prefs.get(key))
      .filter(([name]) => before.includes(name))
      .map(([name, layout]) => [nameAfterEdits(name, edits), layout])
      .filter(([name]) => name !== null);
    prefs.set(key, Object.fromEntries(layouts));
  }
  prefs.set('workspaceOrder', names);
  prefs.set('workspaceTabs', bar);
  prefs.set('workspaceHidden', hidden);
  app.setWorkspace(current);
}

function nameAfterEdits(name: string, edits: readonly WorkspaceEdit[]): string | null {
  let followed: string | null = name;
  for (const edit of edits) if (edit.name === followed) followed = edit.to;
  return followed;
}
