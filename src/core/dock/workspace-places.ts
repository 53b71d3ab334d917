import type { App } from '../app';

/** Where each workspace is offered: as a tab, in the menu beside the tabs, or only in the Window menu. */
export interface WorkspacePlaces {
  readonly bar: readonly string[];
  readonly overflow: readonly string[];
  readonly hidden: readonly string[];
}

export type WorkspacePlace = keyof WorkspacePlaces;

const order: readonly WorkspacePlace[] = ['bar', 'overflow', 'hidden'];

/** How many workspaces fit on the toolbar. */
export const toolbarLimit = 6;

/** All workspaces in the order that the user gave them. */
export function orderedWorkspaceNames(app: App): string[] {
  return [...new Set([...storedNames(app, 'workspaceOrder'), ...app.workspaceNames()])];
}

/** The workspaces that have a tab on the toolbar. There is always one. */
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

/** One step up (-1) or down (1), at the end of a place into the next one. Unchanged where there is none. */
export function stepWorkspace(places: WorkspacePlaces, name: string, step: 1 | -1): WorkspacePlaces {
  const place = order.findIndex((candidate) => places[candidate].includes(name));
  const names = places[order[place]];
  const index = names.indexOf(name) + step;
  if (index >= 0 && index < names.length) return moveWorkspace(places, name, order[place], index);
  const next = order[place + step];
  return next ? moveWorkspace(places, name, next, step < 0 ? places[next].length : 0) : places;
}

/** Puts a workspace at an index of a place, counted without the workspace itself. */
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

/** The names in a stored list that are workspaces still. */
function storedNames(app: App, key: 'workspaceOrder' | 'workspaceTabs' | 'workspaceHidden'): string[] {
  const names = app.workspaceNames();
  return app.prefs.get(key).filter((name) => names.includes(name));
}
