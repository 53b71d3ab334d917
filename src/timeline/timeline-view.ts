import type { App } from '../core/app';
import type { AppDocument } from '../core/documents/document';
import type { TimelineDocument, TimelineState } from '../core/documents/timeline-document';

/** The common interface of timeline documents, whatever their states contain. */
export type AnyTimelineDocument = AppDocument &
  Pick<
    TimelineDocument<TimelineState>,
    'state' | 'extent' | 'apply' | 'setAmp' | 'setCursor' | 'setSelection'
  >;

/** The parts that every timeline editor draws, and that shared code can invalidate. */
export type TimelinePart = 'overlay' | 'ruler' | 'overview';

/**
 * The snap targets to exclude: a dragged item must not snap to its own position, or small steps could never move it.
 */
export interface SnapExclusions {
  /** The id of a dragged marker. */
  exclude?: string;
  /** The position that is being moved by the user. */
  moves?: 'playhead' | 'selection';
}

/**
 * The interface of a timeline editor for keys, wheel, pointer, announcements and markers. They work with every editor
 * that implements it, whatever its lanes contain. `TimelineEditor` implements most of it.
 */
export interface TimelineView {
  readonly app: App;
  readonly doc: AnyTimelineDocument;
  /** The element of the lanes. Time runs from its left edge to the right one. */
  readonly surface: HTMLElement;
  /** The width of the surface in layout pixels. 0 before the first layout. */
  readonly width: number;
  /** Frames per layout pixel. */
  readonly fpp: number;
  /** The position of this document's playhead, in frames. */
  readonly playhead: number;
  /** Converts a frame to layout pixels from the left edge of the surface. */
  xOf(frame: number): number;
  /** Converts layout pixels to a frame, with its fraction. */
  frameAt(x: number): number;
  /** Returns the position of a pointer on the surface. */
  pointIn(event: MouseEvent): { x: number; y: number };
  /** Describes an edit for screen readers: by its label, unless the lanes can be more specific. */
  describeEdit(edit: string): string;
  /**
   * Moves the playhead to a frame, also during playback. `withPreRoll`: whether effects get a pre-roll, which takes a
   * moment. Default: true.
   */
  seek(frame: number, withPreRoll?: boolean): void;
  /** Returns the nearest snap target if it is near enough, else the frame. */
  snap(frame: number, options?: SnapExclusions): number;
  /** Extends the selection to a frame, from the far edge of the selection or from the cursor. */
  extendSelectionTo(frame: number): void;
  /** Redraws these parts, or everything, at the next display frame. */
  invalidate(...parts: TimelinePart[]): void;
}
