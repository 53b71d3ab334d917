import { type FrameRange, nonEmptyRange } from '../../core/frame-range';

/** The path of playback along the timeline. */
export interface PlayPath {
  /** The frame at which playback ends. Null: none. Ignored if there is a loop. */
  to: number | null;
  loop: FrameRange | null;
  /** A range that playback jumps over. Ignored if there is a loop. */
  skip?: FrameRange | null;
}

/** The frame to play next when playback has reached `frame`, after any jump. */
export function frameOnPath({ loop, skip }: PlayPath, frame: number): number {
  if (nonEmptyRange(loop)) return frame >= loop!.end ? loop!.start : frame;
  return nonEmptyRange(skip) && frame >= skip!.start && frame < skip!.end ? skip!.end : frame;
}

/** The number of contiguous frames from `frame` on, until the path jumps or ends. */
export function contiguousFrames({ to, loop, skip }: PlayPath, frame: number): number {
  if (nonEmptyRange(loop)) return loop!.end - frame;
  const end = to ?? Number.POSITIVE_INFINITY;
  return (nonEmptyRange(skip) && frame < skip!.start ? Math.min(end, skip!.start) : end) - frame;
}
