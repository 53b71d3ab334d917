export interface FrameRange {
  start: number;
  end: number;
}

/** The way playback takes along the timeline. */
export interface PlayPath {
  /** Where it ends. Null: nowhere. A loop has no end. */
  to: number | null;
  loop: FrameRange | null;
  /** Left out: playback that reaches it goes on at its end. A loop leaves nothing out. */
  skip?: FrameRange | null;
}

/** The range, or null when there is nothing in it. */
export function filledRange(range: FrameRange | null | undefined): FrameRange | null {
  return range && range.end > range.start ? range : null;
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

/** Where the mixer was seen, and how it had come there. */
export interface Sighting {
  frame: number;
  /** Where playback began, or was put by a seek. */
  origin: number;
  /** Whether the path has jumped since. */
  jumped: boolean;
}

/**
 * The frame that is heard `elapsed` frames after a sighting. What is heard is some way behind what is mixed: the
 * time elapsed can be negative, and right after a jump the audio before it still sounds.
 */
export function heardFrame(path: PlayPath, { frame, origin, jumped }: Sighting, elapsed: number): number {
  const at = jumped ? frame + elapsed : Math.max(origin, frame + elapsed);
  const loop = filledRange(path.loop);
  if (loop) {
    const wrapped = at >= loop.end || (jumped && at < loop.start);
    return wrapped ? loop.start + modulo(at - loop.start, loop.end - loop.start) : at;
  }
  const end = path.to ?? Number.POSITIVE_INFINITY;
  const skip = filledRange(path.skip);
  if (skip && jumped && at < skip.end) return Math.min(end, at - (skip.end - skip.start));
  if (skip && frame < skip.start && at >= skip.start) return Math.min(end, at + (skip.end - skip.start));
  return Math.min(end, at);
}

function modulo(value: number, length: number): number {
  return ((value % length) + length) % length;
}
