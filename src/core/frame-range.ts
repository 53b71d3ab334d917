/** Frames from `start` up to `end`. */
export interface FrameRange {
  start: number;
  end: number;
}

/** Returns the range, or null if it is empty. */
export function nonEmptyRange(range: FrameRange | null | undefined): FrameRange | null {
  return range && range.end > range.start ? range : null;
}
