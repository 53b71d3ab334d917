import type { AppDocument } from '../core/documents/document';
import { type FrameRange, nonEmptyRange } from '../core/frame-range';

/**
 * Returns the range that a recording overwrites and stops at: the selection. Null without one, or if the playhead is at
 * the end of the document, where the recording continues: audio that was just played, copied or pasted is still
 * selected then, and a recording over it would stop at its end.
 */
export function punchRange(
  { selection, length }: Pick<AppDocument, 'selection' | 'length'>,
  playhead: number,
): FrameRange | null {
  const continuesAtEnd = Math.round(playhead) >= length && selection.end <= length;
  return continuesAtEnd ? null : nonEmptyRange(selection);
}
