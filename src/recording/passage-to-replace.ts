import type { AppDocument } from '../core/documents/document';
import { type FrameRange, nonEmptyRange } from '../core/frame-range';

/**
 * The selection, which a recording replaces and ends with. Null when the playhead is at the end, to go on there: what was
 * just read again, copied or pasted is still selected then, and all that is said after so many seconds would be lost.
 */
export function passageToReplace(
  { selection, length }: Pick<AppDocument, 'selection' | 'length'>,
  playhead: number,
): FrameRange | null {
  const goesOnAtEnd = Math.round(playhead) >= length && selection.end <= length;
  return goesOnAtEnd ? null : nonEmptyRange(selection);
}
