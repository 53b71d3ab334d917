import type { Marker } from '../core/documents/markers';
import type { TimelineView } from './timeline-view';

/** The interface between a timeline editor and its ruler and overview. */
export interface RulerHost extends TimelineView {
  readonly selectedMarkers: ReadonlySet<string>;
  /** The markers of the document, with a dragged one at its current position. */
  markers(): readonly Marker[];
  selectMarker(id: string): void;
  /** Moves a marker in one undo step or, with `preview`, without recording it. */
  moveMarker(id: string, frame: number, options?: { preview?: boolean }): void;
  /** Opens the dialog for a marker's name. */
  renameMarker(id: string): void;
  /** The minimum and maximum per pixel column of the whole timeline, one array per lane. */
  overviewPeaks(columns: number, frames: number): readonly Float32Array[];
  /** A value that changes whenever the result of `overviewPeaks` does. */
  peaksKey(): unknown;
}
