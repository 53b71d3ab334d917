import type { DocumentView } from '../core/documents/document';
import { minViewFrames } from '../core/documents/timeline-document';

/** Where two fingers stand, by their x in the lanes. */
export interface FingerPair {
  readonly middle: number;
  readonly distance: number;
}

/** Fingers above one another only move the view: of so few pixels, any tremor would be a large part. */
const leastDistance = 32;

export function fingerPair(a: number, b: number): FingerPair {
  return { middle: (a + b) / 2, distance: Math.max(leastDistance, Math.abs(a - b)) };
}

/** The view that keeps what was between the fingers between them. */
export function pinchView(
  view: DocumentView,
  before: FingerPair,
  now: FingerPair,
  width: number,
): DocumentView {
  const span = view.end - view.start;
  const pinched = Math.max(minViewFrames, (span * before.distance) / now.distance);
  const held = view.start + (before.middle / width) * span;
  const start = held - (now.middle / width) * pinched;
  return { start, end: start + pinched };
}
