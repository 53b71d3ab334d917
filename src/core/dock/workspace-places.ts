import type { App } from '../app';

/**
 * The workspaces by location: as a tab on the toolbar, in the overflow menu beside the tabs, or only in the Window
 * menu.
 */
export interface WorkspacePlaces {
  readonly bar: readonly string[];
  readonly overflow: readonly string[];
  readonly hidden: readonly string[];
}

export type WorkspacePlace = keyof WorkspacePlaces;

const order: readonly WorkspacePlace[] = ['bar', 'overflow', 'hidden'];

/** The maximum number of workspaces on the toolbar. */
export const maxToolbarWorkspaces = 6;

/** All workspaces in the user's order. */
export function orderedWorkspaceNames(app: App): string[] {
  return [...new Set([...storedNames(app, 'workspaceOrder'), ...app.workspaceNames()])];
}

/** The workspaces on the toolbar. There is at least one. */
export function toolbarWorkspaceNames(app: App): string[] {
  const names = storedNames(app, 'workspaceTabs');
  return names.length > 0 ? names : app.workspaceNames().slice(0, 1);
}

export function hiddenWorkspaceNames(app: App): string[] {
  return storedNames(app, 'workspaceHidden');
}

export function workspacePlaces(app: App): WorkspacePlaces {
  const names = orderedWorkspaceNames(app);
  const tabs = toolbarWorkspaceNames(app);
  const hidden = hiddenWorkspaceNames(app).filter((name) => !tabs.includes(name));
  return {
    bar: names.filter((name) => tabs.includes(name)),
    overflow: names.filter((name) => !tabs.includes(name) && !hidden.includes(name)),
    hidden: names.filter((name) => hidden.includes(name)),
  };
}

/**
 * Moves a workspace one step up (-1) or down (1), at the end of a location into the next one. Returns the same object
 * if it can't move.
 */
export function stepWorkspace(places: WorkspacePlaces, name: string, step: 1 | -1): WorkspacePlaces {
  const place = order.findIndex((candidate) => places[candidate].includes(name));
  const names = places[order[place]];
  const index = names.indexOf(name) + step;
  if (index >= 0 && index < names.length) return moveWorkspace(places, name, order[place], index);
  const next = order[place + step];
  return next ? moveWorkspace(places, name, next, step < 0 ? places[next].length : 0) : places;
}

/** Moves a workspace to an index of a location. The index doesn't count the workspace itself. */
export function moveWorkspace(
  places: WorkspacePlaces,
  name: string,
  place: WorkspacePlace,
  index: number,
): WorkspacePlaces {
  const others = mapPlaces(places, (names) => names.filter((other) => other !== name));
  return { ...others, [place]: others[place].toSpliced(index, 0, name) };
}

export function mapPlaces(
  { bar, overflow, hidden }: WorkspacePlaces,
  map: (names: readonly string[]) => readonly string[],
): WorkspacePlaces {
  return { bar: map(bar), overflow: map(overflow), hidden: map(hidden) };
}

/** The names in a stored list for which a workspace still exists. */
function storedNames(app: App, key: 'workspaceOrder' | 'workspaceTabs' | 'workspaceHidden'): string[] {
  const names = app.workspaceNames();
  return app.prefs.get(key).filter((name) => names.includes(name));
}
