import { nonEmptyRange } from '../core/frame-range';
import { modulo } from '../core/numbers';
import { frameOnPath, type PlayPath } from './mix/play-path';

/** A position of the mixer on the timeline, and the audio clock at that moment, in seconds. */
export interface TimedPosition {
  frame: number;
  time: number;
}

/** Extrapolates the position of playback between the reports of the mixer. */
export class Playhead {
  path: PlayPath = { to: null, loop: null };
  last: TimedPosition = { frame: 0, time: 0 };
  /** Counts the commands that move it. Reports with an earlier count are outdated. */
  run = 0;
  /** The frame at which playback began. Nothing before it is audible. */
  #origin = 0;
  /** Whether playback has looped or skipped since then. */
  #jumped = false;

  /** Starts from another position. Returns the new `run`. */
  reset(position: TimedPosition): number {
    this.last = position;
    this.#origin = position.frame;
    this.#jumped = false;
    return ++this.run;
  }

  update({ frame, time }: TimedPosition, jumped = false): void {
    this.last = { frame, time };
    this.#jumped ||= jumped;
  }

  /** Changes the path from the frame on that is mixed at `time`. */
  changePath(path: PlayPath, time: number, rate: number): void {
    this.last = { frame: frameOnPath(path, this.at(time, rate)), time };
    this.path = path;
    this.#origin = 0;
    this.#jumped = false;
  }

  /**
   * The frame that was mixed at a time. For the audible frame, that time lies a little earlier, possibly before the
   * last report or before a jump.
   */
  at(time: number, rate: number): number {
    const { frame } = this.last;
    const extrapolated = frame + (time - this.last.time) * rate;
    const at = this.#jumped ? extrapolated : Math.max(this.#origin, extrapolated);
    const loop = nonEmptyRange(this.path.loop);
    if (loop) {
      const wrapped = at >= loop.end || (this.#jumped && at < loop.start);
      return wrapped ? loop.start + modulo(at - loop.start, loop.end - loop.start) : at;
    }
    const end = this.path.to ?? Number.POSITIVE_INFINITY;
    const skip = nonEmptyRange(this.path.skip);
    if (skip && this.#jumped && at < skip.end) return Math.min(end, at - (skip.end - skip.start));
    if (skip && frame < skip.start && at >= skip.start) return Math.min(end, at + (skip.end - skip.start));
    return Math.min(end, at);
  }
}
