/** A span of the timeline that was mixed without a jump. */
interface MixedSpan {
  /** The number of frames that were mixed before it. */
  mixed: number;
  frame: number;
}

/**
 * The history of mixed timeline positions. Latency compensation reads clips from some frames ago, which can lie before
 * a jump of the playhead.
 */
export class PositionHistory {
  /** The result of `find`: the frame on the timeline, and the number of contiguous frames from there. */
  frame = 0;
  run = 0;
  /** The frame of the timeline at which all clips end. */
  end = Number.POSITIVE_INFINITY;
  #spans: MixedSpan[] = [];
  #mixed = 0;
  #next = Number.NaN;

  /** Forgets all positions, since playback starts somewhere else. */
  clear(): void {
    this.#spans = [];
    this.#mixed = 0;
    this.#next = Number.NaN;
  }

  /** Records that `frames` frames are mixed from `frame` on. Positions are kept for at least `maxFrames` frames. */
  record(frame: number, frames: number, maxFrames: number): void {
    if (frame !== this.#next) {
      this.#spans.push({ mixed: this.#mixed, frame });
      while (this.#spans.length > 1 && this.#spans[1].mixed <= this.#mixed - maxFrames) {
        this.#spans.shift();
      }
    }
    this.#mixed += frames;
    this.#next = frame + frames;
  }

  /**
   * Finds the frame that was mixed `ago` frames before the end of the latest block. False: playback had not begun yet.
   */
  find(ago: number): boolean {
    const position = this.#mixed - ago;
    const spans = this.#spans;
    this.run = Number.POSITIVE_INFINITY;
    for (let i = spans.length - 1; i >= 0; i--) {
      const { mixed, frame } = spans[i];
      if (mixed <= position) {
        this.frame = frame + position - mixed;
        return true;
      }
      this.run = mixed - position;
    }
    return false;
  }

  /** The frame that was mixed `latency` frames before `frame`, which must be close to the latest block. */
  frameBefore(frame: number, latency: number): number {
    if (latency === 0) return frame;
    const ago = this.#next - frame + latency;
    return this.find(ago) ? this.frame : frame - latency;
  }
}
