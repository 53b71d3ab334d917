import type { DocumentView } from '../core/documents/document';
import { minViewFrames } from '../core/documents/timeline-document';

/** The positions of two fingers, along the x axis of the lanes. */
export interface FingerPair {
  readonly middle: number;
  readonly distance: number;
}

/**
 * The minimum distance of two fingers in pixels. If they are closer, as above one another, they only scroll, since a
 * tremor would zoom too much.
 */
const minDistance = 32;

export function fingerPair(a: number, b: number): FingerPair {
  return { middle: (a + b) / 2, distance: Math.max(minDistance, Math.abs(a - b)) };
}

/** Returns the view that keeps the same frames under both fingers. */
export function pinchView(
  view: DocumentView,
  before: FingerPair,
  now: FingerPair,
  width: number,
): DocumentView {
  const span = view.end - view.start;
  const pinched = Math.max(minViewFrames, (span * before.distance) / now.distance);
  const anchor = view.start + (before.middle / width) * span;
  const start = anchor - (now.middle / width) * pinched;
  return { start, end: start + pinched };
}
