import { replaceEnvelopeRange } from '../../session/edits/envelopes';
import { cutPoints } from '../../session/graph/levels';
import type { Envelope, EnvelopePoint, TrackParameter } from '../../session/records';

/**
 * After a longer pause, the old value is held until just before the new one. Without that point, the pause would become
 * a slow ramp.
 */
const pauseSeconds = 0.05;

/** The recorded points of a section that was played without a jump. */
interface Segment {
  readonly start: number;
  readonly points: EnvelopePoint[];
}

/** Records the movements of one track control during playback. `write` merges them into the automation. */
export class AutomationPass {
  readonly trackId: string;
  readonly param: TrackParameter;
  /** Whether the control was released before playback stopped. The existing automation continues from there. */
  released = false;
  readonly #rate: number;
  readonly #segments: Segment[] = [];
  #value: number;
  #lastFrame: number;

  constructor(trackId: string, param: TrackParameter, rate: number, frame: number, value: number) {
    this.trackId = trackId;
    this.param = param;
    this.#rate = rate;
    this.#value = value;
    this.#lastFrame = frame;
    this.#startSegment(frame);
  }

  move(frame: number, value: number): void {
    const t = Math.max(frame, this.#lastFrame);
    const { points } = this.#segments[this.#segments.length - 1];
    if (t - this.#lastFrame > this.#rate * pauseSeconds) points.push({ t: t - 1, v: this.#value });
    points.push({ t, v: value });
    this.#value = value;
    this.#lastFrame = t;
  }

  /** Handles a jump of the playhead. The skipped range keeps its automation. */
  jump(from: number, to: number): void {
    if (this.released) return;
    this.#holdUntil(from);
    this.#lastFrame = to;
    this.#startSegment(to);
  }

  /**
   * Returns the automation with the recorded points merged into it. If the control is still held, its last value
   * extends to `end`. Before and after the pass, the value doesn't change: it follows the automation or, without any,
   * is `staticValue`.
   */
  write(lane: Envelope, end: number, staticValue: number): Envelope {
    if (!this.released) this.#holdUntil(end);
    return this.#segments.reduce((written, { start, points }) => {
      const last = points[points.length - 1];
      return replaceEnvelopeRange(written, start, last.t, [
        ...this.#boundaryPoint('before', written, start - 1, points[0].v, staticValue),
        ...points,
        // If the control was held to the end, a new automation keeps its last value.
        ...this.#boundaryPoint('after', written, last.t + 1, last.v, this.released ? staticValue : last.v),
      ]);
    }, lane);
  }

  /**
   * Returns a point next to the written range that keeps the existing value there. Without it, the automation would
   * ramp towards the written value.
   */
  #boundaryPoint(
    side: 'before' | 'after',
    lane: Envelope,
    t: number,
    writtenValue: number,
    staticValue: number,
  ): Envelope {
    if (t < 0 || lane.some((point) => point.t === t)) return [];
    const [left, right] =
      lane.length > 0
        ? cutPoints(lane, this.param, t)
        : [
            { t, v: staticValue },
            { t, v: staticValue },
          ];
    const boundary = side === 'before' ? left : right;
    return boundary.v === writtenValue ? [] : [boundary];
  }

  #startSegment(start: number): void {
    this.#segments.push({ start, points: [{ t: start, v: this.#value }] });
  }

  /** Extends the last value up to a frame. */
  #holdUntil(frame: number): void {
    const { points } = this.#segments[this.#segments.length - 1];
    if (frame > points[points.length - 1].t) points.push({ t: frame, v: this.#value });
  }
}
