import type { App } from '../core/app';
import type { AppDocument } from '../core/documents/document';
import type { TimelineDocument, TimelineState } from '../core/documents/timeline-document';

/** What editors over time share of their documents, whatever the states of these hold. */
export type DocumentOverTime = AppDocument &
  Pick<
    TimelineDocument<TimelineState>,
    'state' | 'extent' | 'apply' | 'setAmp' | 'setCursor' | 'setSelection'
  >;

/** What every editor over time draws, and what is shared between them can put out of date. */
export type TimelinePart = 'overlay' | 'ruler' | 'overview';

/** What is moved. It does not catch on where it is: it would never get away from there by small steps. */
export interface Snapped {
  /** A marker's id. */
  exclude?: string;
  moves?: 'playhead' | 'selection';
}

/**
 * An editor over time, as keys, wheel, pointer, speech, markers and marks know it. They work for every editor that
 * answers to this, and ask nothing about what is in its lanes. `TimelineEditor` has most of it ready.
 */
export interface TimelineView {
  readonly app: App;
  readonly doc: DocumentOverTime;
  /** The lanes. Time runs from the left edge to the right one. */
  readonly surface: HTMLElement;
  /** Of the surface, in layout pixels; 0 before the first layout. */
  readonly width: number;
  /** Frames per layout pixel. */
  readonly fpp: number;
  /** Where the playhead of this document stands. */
  readonly playhead: number;
  /** Where a frame lies on the surface, in layout pixels from its left edge. */
  xOf(frame: number): number;
  /** The frame at that place, with its fraction. */
  frameAt(x: number): number;
  /** The pointer's place on the surface. */
  pointIn(event: MouseEvent): { x: number; y: number };
  /** What a screen reader says of an edit: its name, unless the lanes can tell more. */
  newsOf(edit: string): string;
  /** Puts the playhead on a frame, while playing too. */
  seek(frame: number): void;
  /** The place near the frame that the settings let it catch on. */
  snap(frame: number, options?: Snapped): number;
  /** Selects up to the frame, from the far edge of the selection or from the cursor. */
  extendSelectionTo(frame: number): void;
  /** Has these parts drawn anew at the next display frame, or everything. */
  invalidate(...parts: TimelinePart[]): void;
}
