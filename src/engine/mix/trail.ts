/** A span of the timeline that was mixed without a jump. */
interface MixedSpan {
  /** How many frames had been mixed before it. */
  mixed: number;
  frame: number;
}

/**
 * The way that mixing has come. Where effects delay a signal, all others are taken from a moment earlier, and what was
 * mixed a moment ago may lie before a jump.
 */
export class Trail {
  /** Where the span begins or goes on that `look` has found, and for how many frames. */
  frame = 0;
  run = 0;
  /** No clip is heard from this frame of the timeline on. */
  end = Number.POSITIVE_INFINITY;
  #spans: MixedSpan[] = [];
  #mixed = 0;
  #next = Number.NaN;

  /** Playback begins at another place: nothing before it is heard. */
  clear(): void {
    this.#spans = [];
    this.#mixed = 0;
    this.#next = Number.NaN;
  }

  /** The next `frames` frames are mixed from `frame` on. Nobody looks back further than `longest`. */
  follow(frame: number, frames: number, longest: number): void {
    if (frame !== this.#next) {
      this.#spans.push({ mixed: this.#mixed, frame });
      while (this.#spans.length > 1 && this.#spans[1].mixed <= this.#mixed - longest) {
        this.#spans.shift();
      }
    }
    this.#mixed += frames;
    this.#next = frame + frames;
  }

  /** Finds the frame that was mixed so long before the end of the latest ones. False: that was before playback began. */
  look(ago: number): boolean {
    const moment = this.#mixed - ago;
    const spans = this.#spans;
    this.run = Number.POSITIVE_INFINITY;
    for (let i = spans.length - 1; i >= 0; i--) {
      const { mixed, frame } = spans[i];
      if (mixed <= moment) {
        this.frame = frame + moment - mixed;
        return true;
      }
      this.run = mixed - moment;
    }
    return false;
  }

  /** The frame that was mixed `late` frames before `frame`, which lies near the latest ones. */
  before(frame: number, late: number): number {
    if (late === 0) return frame;
    const ago = this.#next - frame + late;
    return this.look(ago) ? this.frame : frame - late;
  }
}
