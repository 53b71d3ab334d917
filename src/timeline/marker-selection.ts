import type { App } from '../core/app';
import type { AppDocument } from '../core/documents/document';

/** Keeps which markers each document has selected, for the commands that work on them and for panels. */
export function followMarkerSelection(app: App): void {
  const selections = new WeakMap<AppDocument, ReadonlySet<string>>();
  app.on('marker-selection', (document, ids) => selections.set(document, ids));
  app.selectedMarkerIds = () => {
    const { active } = app;
    const ids = active && selections.get(active);
    if (!ids || ids.size === 0) return [];
    return (active.state?.markers ?? []).map(({ id }) => id).filter((id) => ids.has(id));
  };
}

/** Selects markers of the active document and no others, in every view and panel. */
export function selectMarkers(app: App, ids: Iterable<string>): void {
  const { active, currentView } = app;
  if (currentView?.selectMarkers) currentView.selectMarkers(ids);
  else if (active) app.emit('marker-selection', active, new Set(ids));
}
