import type { AppDocument } from '../core/documents/document';
import { createMarker, type Marker, nextMarkerName, sortMarkers } from '../core/documents/markers';
import type { TimelineView } from './timeline-view';

/** The markers of a view: which ones are selected, and the position of a dragged one. */
export class ViewMarkers {
  selected: ReadonlySet<string> = new Set();
  readonly #view: TimelineView;
  #dragged: { id: string; start: number } | null = null;

  constructor(view: TimelineView) {
    this.#view = view;
  }

  /** The markers of the document, with a dragged one at its current position. */
  list(): readonly Marker[] {
    const { markers } = this.#view.doc.state;
    const dragged = this.#dragged;
    if (!dragged) return markers;
    return markers.map((marker) => (marker.id === dragged.id ? { ...marker, ...dragged } : marker));
  }

  select(ids: Iterable<string>): void {
    this.selected = new Set(ids);
    this.#view.app.emit('marker-selection', this.#view.doc, this.selected);
    this.#view.invalidate('ruler');
  }

  /** Moves a marker in one undo step or, with `preview`, without recording it. */
  move(id: string, frame: number, { preview = false } = {}): void {
    const { doc } = this.#view;
    const { markers } = doc.state;
    const { duration = 0, start: from } = markers.find((marker) => marker.id === id) ?? {};
    const start = Math.max(0, Math.min(doc.extent - duration, Math.round(frame)));
    this.#dragged = preview ? { id, start } : null;
    this.#view.invalidate('ruler', 'overlay');
    if (preview || start === from) return;
    const moved = markers.map((marker) => (marker.id === id ? { ...marker, start } : marker));
    doc.apply('Move Marker', { ...doc.state, markers: sortMarkers(moved) });
  }

  /** Adds a marker at the playhead or, with `range`, over the selection, and selects it. */
  add(range: boolean): Marker {
    const { doc, playhead } = this.#view;
    const { start, end } = doc.selection;
    const { markers } = doc.state;
    const marker = createMarker({
      ...(range && doc.hasSelection ? { start, duration: end - start } : { start: playhead }),
      name: nextMarkerName(markers),
    });
    const label = range ? 'Add Range Marker' : 'Add Marker';
    doc.apply(label, { ...doc.state, markers: sortMarkers([...markers, marker]) });
    this.select([marker.id]);
    return marker;
  }
}

declare module '../core/services' {
  interface AppEvents {
    /** The selection of markers in a document has changed. */
    'marker-selection': [document: AppDocument, markers: ReadonlySet<string>];
  }
}
