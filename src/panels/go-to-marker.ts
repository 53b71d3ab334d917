import type { AppDocument } from '../core/documents/document';
import { type Marker, markerEnd } from '../core/documents/markers';
import { isInView } from '../timeline/zoom';

/** Selects the range of a marker, and moves the cursor and the view there. */
export function goToMarker(document: AppDocument, marker: Marker): void {
  const { start } = marker;
  document.setSelection(start, markerEnd(marker));
  document.setCursor(start);
  if (isInView(document, start)) return;
  const span = document.view.end - document.view.start;
  document.setView(start - span / 3, start + (span * 2) / 3);
}
