import { type FrameRange, filledRange } from '../../core/frame-range';

/** The way playback takes along the timeline. */
export interface PlayPath {
  /** Where it ends. Null: nowhere. A loop has no end. */
  to: number | null;
  loop: FrameRange | null;
  /** Left out: playback that reaches it goes on at its end. A loop leaves nothing out. */
  skip?: FrameRange | null;
}

/** The frame to play when playback has come to `frame`: another one where the path jumps. */
export function frameOnPath({ loop, skip }: PlayPath, frame: number): number {
  if (filledRange(loop)) return frame >= loop!.end ? loop!.start : frame;
  return filledRange(skip) && frame >= skip!.start && frame < skip!.end ? skip!.end : frame;
}

/** How many frames play in a row from `frame` on, before the path jumps or ends. */
export function framesInRow({ to, loop, skip }: PlayPath, frame: number): number {
  if (filledRange(loop)) return loop!.end - frame;
  const end = to ?? Number.POSITIVE_INFINITY;
  return (filledRange(skip) && frame < skip!.start ? Math.min(end, skip!.start) : end) - frame;
}
