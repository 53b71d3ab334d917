import { documentDragType } from '../../core/documents/drag-types';
import { failureText } from '../../core/failure-text';
import { mediaItemsMime } from '../../files/media/media-items';
import type { Track } from '../../session/records';
import { insertDocs, insertFiles } from '../../session-work/media/insert';
import type { MultitrackView } from './multitrack-view';

/** Open documents, files of the device, and items of the Media Browser, which inserts them itself. */
const acceptedTypes = [documentDragType, 'Files', mediaItemsMime];

/** The drop position of files that are dragged over the lanes. `trackId` is null for a new track. */
export interface DropHint {
  readonly trackId: string | null;
  readonly at: number;
}

/**
 * Returns the drop position at a point of the window. `trackAt` returns the track at a vertical position of the lanes.
 */
export function dropPosition(
  view: MultitrackView,
  point: Pick<MouseEvent, 'clientX' | 'clientY'>,
  trackAt = (y: number) => view.rowAt(y)?.track,
): DropHint {
  const { x, y } = view.pointIn(point);
  const track = trackAt(y);
  return {
    trackId: track?.type === 'audio' ? track.id : null,
    at: view.snap(Math.max(0, view.frameAt(x))),
  };
}

/**
 * Drag and drop: inserts documents and files that are dropped on the lanes, or on another surface with the same
 * timeline, such as the video lane.
 */
export function acceptDrops(
  view: MultitrackView,
  surface = view.surface,
  trackAt?: (y: number) => Track | undefined,
): void {
  const { app, doc } = view;
  surface.addEventListener('dragover', (event) => {
    const { dataTransfer } = event;
    if (!dataTransfer?.types.some((type) => acceptedTypes.includes(type))) return;
    event.preventDefault();
    dataTransfer.dropEffect = 'copy';
    view.showDrop(dropPosition(view, event, trackAt));
  });
  surface.addEventListener('dragleave', () => view.showDrop(null));
  surface.addEventListener('drop', (event) => {
    view.showDrop(null);
    // Otherwise Delete would close the file in the Files panel, and not remove the new clip.
    view.surface.focus({ preventScroll: true });
    const { dataTransfer } = event;
    const id = dataTransfer?.getData(documentDragType);
    const files = [...(dataTransfer?.files ?? [])];
    const document = id && app.documents.find((open) => open.id === id);
    if (!document && files.length === 0) return;
    event.preventDefault();
    const hint = dropPosition(view, event, trackAt);
    const inserting = document ? insertDocs(app, doc, [document], hint) : insertFiles(app, doc, files, hint);
    inserting
      .then(() => doc.selectedTrack && view.revealTrack(doc.selectedTrack))
      .catch((error) => app.notify(failureText(error), { error: true }));
  });
}
