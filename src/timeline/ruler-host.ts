import type { DocumentSelection, DocumentView } from '../core/documents/document';
import type { Marker } from '../core/documents/markers';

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
