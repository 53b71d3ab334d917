import type { App } from '../core/app';
import type { AppDocument } from '../core/documents/document';

const selections = new WeakMap<AppDocument, ReadonlySet<string>>();

/** Keeps which markers each document has selected, for the commands that work on them and for panels. */
export function followMarkerSelection(app: App): void {
  app.on('marker-selection', (document, ids) => selections.set(document, ids));
}

/** Ids of the active document's selected markers, in its order. */
export function selectedMarkerIds({ active }: App): string[] {
  const ids = active && selections.get(active);
  if (!ids || ids.size === 0) return [];
  return (active.state?.markers ?? []).map(({ id }) => id).filter((id) => ids.has(id));
}

/** Selects markers of the active document and no others, in every view and panel. */
export function selectMarkers(app: App, ids: Iterable<string>): void {
  const { active, currentView } = app;
  if (currentView?.selectMarkers) currentView.selectMarkers(ids);
  else if (active) app.emit('marker-selection', active, new Set(ids));
}
