/** Frames from `start` up to `end`. */
export interface FrameRange {
  start: number;
  end: number;
}

/** The range, or null when there is nothing in it. */
export function nonEmptyRange(range: FrameRange | null | undefined): FrameRange | null {
  return range && range.end > range.start ? range : null;
}
