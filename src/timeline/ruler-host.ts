import type { DocumentSelection, DocumentView } from '../core/documents/document';
import type { Marker } from '../core/documents/markers';
import type { TimelineView } from './timeline-view';
import type { ViewMarkers } from './view-markers';

export interface TimelineMarker extends Marker {
  readonly selected: boolean;
}

/** What the ruler and the overview show, in frames at `rate`. */
export interface Timeline {
  readonly rate: number;
  readonly length: number;
  readonly view: DocumentView;
  readonly cursor: number;
  readonly selection: DocumentSelection;
  readonly markers: readonly TimelineMarker[];
}

/**
 * The view behind a time ruler and an overview bar. They change nothing themselves, so that audio files and
 * sessions can share them. What a host leaves out, they do without.
 */
export interface RulerHost {
  timeline(): Timeline;
  seek(frame: number): void;
  setView(start: number, end: number): void;
  /** The place nearby that the frame catches on. `exclude` is the marker that is being moved. */
  snap?(frame: number, options?: { exclude?: string }): number;
  /** With `preview`, only shown there until the drag ends. */
  moveMarker?(id: string, frame: number, options: { preview: boolean }): void;
  renameMarker?(id: string): void;
  selectMarker?(id: string): void;
  /** The whole timeline as lowest and highest values per column, one array a lane. */
  overviewPeaks?(columns: number, frames: number): readonly Float32Array[];
  /** Changes whenever `overviewPeaks` would. */
  peaksKey?(): unknown;
}

/** Lets the time ruler and the overview bar show and move what an editor shows. */
export function createRulerHost(
  view: TimelineView,
  markers: ViewMarkers,
  overview: Pick<RulerHost, 'overviewPeaks' | 'peaksKey'>,
): RulerHost {
  const { app, doc } = view;
  // One record for good: the playhead asks for it at every frame.
  const timeline: Timeline = {
    get rate() {
      return doc.sampleRate;
    },
    get length() {
      return doc.length;
    },
    get view() {
      return doc.view;
    },
    get cursor() {
      return view.playhead;
    },
    get selection() {
      return doc.selection;
    },
    get markers() {
      return markers.list().map((marker) => ({ ...marker, selected: markers.selected.has(marker.id) }));
    },
  };
  return {
    ...overview,
    timeline: () => timeline,
    seek: (frame) => view.seek(frame),
    snap: (frame, options) => view.snap(frame, options ?? { moves: 'playhead' }),
    setView: (start, end) => doc.setView(start, end),
    moveMarker: (id, frame, { preview }) => markers.move(id, frame, preview),
    renameMarker: (id) => app.commands.run('marker.rename', { id }),
    selectMarker: (id) => markers.select([id]),
  };
}
