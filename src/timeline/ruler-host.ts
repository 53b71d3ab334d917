import type { Marker } from '../core/documents/markers';
import type { TimelineView } from './timeline-view';

/** An editor over time as its ruler and its overview show and move it. */
export interface RulerHost extends TimelineView {
  readonly selectedMarkers: ReadonlySet<string>;
  /** The document's markers, with one that is being dragged where it is now. */
  markers(): readonly Marker[];
  selectMarker(id: string): void;
  /** Moves a marker as one step or, with `preview`, only shows it there. */
  moveMarker(id: string, frame: number, options?: { preview?: boolean }): void;
  /** Asks for a marker's name. */
  renameMarker(id: string): void;
  /** The whole timeline as lowest and highest values per column, one array a lane. */
  overviewPeaks(columns: number, frames: number): readonly Float32Array[];
  /** Changes whenever `overviewPeaks` would. */
  peaksKey(): unknown;
}
