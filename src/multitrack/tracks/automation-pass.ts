import { replaceEnvelopeRange } from '../../session/edits/envelopes';
import { cutPoints } from '../../session/graph/levels';
import type { Envelope, EnvelopePoint, TrackLevel } from '../../session/records';

/** After a pause this long, the old value held until just before the new one. Without that, slow moves become ramps. */
const pauseSeconds = 0.05;

/** Playback without a jump, and where the control stood in it. */
interface Segment {
  readonly start: number;
  readonly points: EnvelopePoint[];
}

/** What one control of a track did during a playback. Nothing reaches the track's automation before it is written. */
export class AutomationPass {
  readonly trackId: string;
  readonly level: TrackLevel;
  /** The playback's lane goes on behind it. */
  released = false;
  readonly #rate: number;
  readonly #segments: Segment[] = [];
  #value: number;
  #lastFrame: number;

  constructor(trackId: string, level: TrackLevel, rate: number, frame: number, value: number) {
    this.trackId = trackId;
    this.level = level;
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

  /** Playback went on elsewhere: what lies between was never played, and stays as it is. */
  jump(from: number, to: number): void {
    if (this.released) return;
    this.#holdUntil(from);
    this.#lastFrame = to;
    this.#startSegment(to);
  }

  /**
   * The lane with the pass in it. One that is still held lasts up to `end`, where playback has stopped. What comes before
   * and after sounds as it did: like the lane, or like `level` where that was empty.
   */
  write(lane: Envelope, end: number, level: number): Envelope {
    if (!this.released) this.#holdUntil(end);
    return this.#segments.reduce((written, { start, points }) => {
      const last = points[points.length - 1];
      return replaceEnvelopeRange(written, start, last.t, [
        ...this.#boundaryPoint('before', written, start - 1, points[0].v, level),
        ...points,
        // What was held to the end of a new lane goes on.
        ...this.#boundaryPoint('behind', written, last.t + 1, last.v, this.released ? level : last.v),
      ]);
    }, lane);
  }

  /** Where the lane has to stay as it was next to a value that was written. Without that, it would become a ramp there. */
  #boundaryPoint(
    side: 'before' | 'behind',
    lane: Envelope,
    t: number,
    writtenLevel: number,
    defaultLevel: number,
  ): Envelope {
    if (t < 0 || lane.some((point) => point.t === t)) return [];
    const [left, right] =
      lane.length > 0
        ? cutPoints(lane, this.level, t)
        : [
            { t, v: defaultLevel },
            { t, v: defaultLevel },
          ];
    const boundary = side === 'before' ? left : right;
    return boundary.v === writtenLevel ? [] : [boundary];
  }

  #startSegment(start: number): void {
    this.#segments.push({ start, points: [{ t: start, v: this.#value }] });
  }

  /** The control has stood still up to a frame. */
  #holdUntil(frame: number): void {
    const { points } = this.#segments[this.#segments.length - 1];
    if (frame > points[points.length - 1].t) points.push({ t: frame, v: this.#value });
  }
}
