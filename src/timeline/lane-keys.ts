import type { TimelineView } from './timeline-view';
import { centerView, isInView } from './zoom';

const stepPixels = 10;

/** Handles the keys that move the playhead or the selection on the lanes. Returns false for all other keys. */
export function handleLaneKey(view: TimelineView, event: KeyboardEvent): boolean {
  if (event.ctrlKey || event.metaKey) return false;
  const { doc } = view;
  const direction = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
  const step = Math.max(1, Math.round(stepPixels * view.fpp));
  if (direction && event.shiftKey) extendSelection(view, direction * step);
  else if (direction) view.seek(view.playhead + direction * (event.altKey ? 1 : step));
  else if (event.key === 'Escape') doc.setSelection(doc.cursor, doc.cursor);
  else return false;
  if (direction && !isInView(doc, doc.cursor)) centerView(doc, doc.cursor);
  event.preventDefault();
  event.stopPropagation();
  return true;
}

/** Moves the edge of the selection at the cursor. Without a selection, one starts at the cursor. */
function extendSelection({ doc }: TimelineView, frames: number): void {
  const { cursor, hasSelection } = doc;
  const { start, end } = hasSelection ? doc.selection : { start: cursor, end: cursor };
  const [held, moving] = cursor === end ? [start, end] : [end, start];
  const edge = Math.min(doc.extent, Math.max(0, moving + frames));
  doc.setCursor(edge, { silent: true });
  doc.setSelection(held, edge);
}
