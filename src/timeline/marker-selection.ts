import type { App } from '../core/app';
import type { AppDocument } from '../core/documents/document';

const selections = new WeakMap<AppDocument, ReadonlySet<string>>();

/** Stores the selected markers of each document, for commands and panels. */
export function trackMarkerSelection(app: App): void {
  app.on('marker-selection', (document, ids) => selections.set(document, ids));
}

/** The ids of the selected markers in the active document, in its order. */
export function selectedMarkerIds({ active }: App): string[] {
  const ids = active && selections.get(active);
  if (!ids || ids.size === 0) return [];
  return (active.state?.markers ?? []).map(({ id }) => id).filter((id) => ids.has(id));
}

/** Selects only these markers of the active document, in all views and panels. */
export function selectMarkers(app: App, ids: Iterable<string>): void {
  const { active, currentView } = app;
  if (currentView?.selectMarkers) currentView.selectMarkers(ids);
  else if (active) app.emit('marker-selection', active, new Set(ids));
}
