import type { App } from '../app';
import type { WorkspacePlaces } from './workspace-places';

/** A workspace got another name, or was deleted when `to` is null. */
export interface WorkspaceEdit {
  readonly name: string;
  readonly to: string | null;
}

const longestName = 40;

/** What is wrong with the name for a workspace beside these others, or null. */
export function checkWorkspaceName(text: string, others: readonly string[]): string | null {
  const name = text.trim();
  if (!name) return 'Enter a name.';
  if (name.length > longestName) return `Use ${longestName} characters or fewer.`;
  const taken = others.some((other) => other.toLowerCase() === name.toLowerCase());
  return taken ? 'A workspace with that name already exists.' : null;
}

/** Stores what was edited, in the order in which it was, and opens the workspace that is now current. */
export function saveWorkspaceEdits(
  app: App,
  edits: readonly WorkspaceEdit[],
  { bar, overflow, hidden }: WorkspacePlaces,
): void {
  const { prefs } = app;
  const names = [...bar, ...overflow, ...hidden];
  const current = followEdits(prefs.get('workspace'), edits) ?? names[0];
  const before = app.workspaceNames();
  for (const key of ['customWorkspaces', 'layouts', 'savedLayouts'] as const) {
    const layouts = Object.entries(prefs.get(key))
      .filter(([name]) => before.includes(name))
      .map(([name, layout]) => [followEdits(name, edits), layout])
      .filter(([name]) => name !== null);
    prefs.set(key, Object.fromEntries(layouts));
  }
  prefs.set('workspaceOrder', names);
  prefs.set('workspaceTabs', bar);
  prefs.set('workspaceHidden', hidden);
  app.setWorkspace(current);
}

function followEdits(name: string, edits: readonly WorkspaceEdit[]): string | null {
  let followed: string | null = name;
  for (const edit of edits) if (edit.name === followed) followed = edit.to;
  return followed;
}
