/** A point on the spectral display: a document frame, which may be fractional, and a frequency in Hz. */
export type SpectralPoint = readonly [frame: number, frequency: number];

interface Weighted {
  /** The weight of an edit inside the shape, from 0 to 1. Default: 1. */
  opacity?: number;
}

/** A rectangle. `f0` may be above `f1`. */
export interface RectShape extends Weighted {
  type: 'rect';
  t0: number;
  t1: number;
  f0: number;
  f1: number;
}

/** A polygon. Its edges are straight on the frequency scale on which it was drawn: `log` for the logarithmic one. */
export interface PolyShape extends Weighted {
  type: 'poly';
  points: SpectralPoint[];
  log: boolean;
}

/**
 * A brush stroke: ellipses with a radius of `rt` frames and `rf` octaves, or `rf` Hz if it was painted on a linear
 * scale.
 */
export interface BrushShape extends Weighted {
  type: 'brush';
  dots: SpectralPoint[];
  rt: number;
  rf: number;
  log: boolean;
}

export type SpectralShape = RectShape | PolyShape | BrushShape;

/** A region in time and frequency: the union of its shapes. */
export interface SpectralSelection {
  /** False: the channel isn't selected. */
  readonly channels: readonly boolean[];
  readonly shapes: readonly SpectralShape[];
}

/** A range of frequencies in Hz with the weight of an edit. */
export type FrequencyInterval = readonly [low: number, high: number, weight: number];

export interface SpectralBounds {
  t0: number;
  t1: number;
  f0: number;
  f1: number;
}

/** The maximum distance between the dots of a stroke, relative to its radius. Fast movements get additional dots. */
const dotSpacing = 0.4;
const minMove = 0.05;

/** Converts a frequency to the scale on which a shape was drawn. */
export function toLogFrequency(log: boolean, frequency: number): number {
  return log ? Math.log2(Math.max(1, frequency)) : frequency;
}

export function fromLogFrequency(log: boolean, place: number): number {
  return log ? 2 ** place : place;
}

/**
 * The frequencies that a shape covers at any time between two frames, so that even a shape between two columns is
 * found.
 */
export function shapeIntervalsWithin(shape: SpectralShape, from: number, to: number): FrequencyInterval[] {
  switch (shape.type) {
    case 'rect':
      return shape.t0 >= to || shape.t1 < from ? [] : [rectInterval(shape)];
    case 'poly':
      return polyIntervalsWithin(shape, from, to);
    case 'brush':
      return brushIntervals(shape, from, to);
    default:
      return [];
  }
}

/** The bounding box of a shape. Null: an empty shape. */
export function shapeBounds(shape: SpectralShape): SpectralBounds | null {
  if (shape.type === 'rect') {
    const [f0, f1] = rectInterval(shape);
    return { t0: Math.min(shape.t0, shape.t1), t1: Math.max(shape.t0, shape.t1), f0, f1 };
  }
  const points = shape.type === 'poly' ? shape.points : shape.dots;
  if (points.length < (shape.type === 'poly' ? 3 : 1)) return null;
  const { rt, rf } = shape.type === 'brush' ? shape : { rt: 0, rf: 0 };
  const bounds = { t0: Infinity, t1: -Infinity, f0: Infinity, f1: -Infinity };
  for (const [frame, frequency] of points) {
    const place = toLogFrequency(shape.log, frequency);
    bounds.t0 = Math.min(bounds.t0, frame - rt);
    bounds.t1 = Math.max(bounds.t1, frame + rt);
    bounds.f0 = Math.min(bounds.f0, fromLogFrequency(shape.log, place - rf));
    bounds.f1 = Math.max(bounds.f1, fromLogFrequency(shape.log, place + rf));
  }
  return bounds;
}

/** The bounding box of all shapes. Null: nothing is selected. */
export function spectralSelectionBounds(selection: SpectralSelection | null): SpectralBounds | null {
  const boxes = selection?.shapes.flatMap((shape) => shapeBounds(shape) ?? []) ?? [];
  if (boxes.length === 0) return null;
  return boxes.reduce((all, box) => ({
    t0: Math.min(all.t0, box.t0),
    t1: Math.max(all.t1, box.t1),
    f0: Math.min(all.f0, box.f0),
    f1: Math.max(all.f1, box.f1),
  }));
}

/** Continues a stroke to a point, with additional dots to close gaps. */
export function addBrushDot(shape: BrushShape, frame: number, frequency: number): BrushShape {
  const { dots, rt, rf, log } = shape;
  const last = dots.at(-1);
  if (last) {
    const [lastFrame, lastFrequency] = last;
    const from = toLogFrequency(log, lastFrequency);
    const frequencyDistance = toLogFrequency(log, frequency) - from;
    const distance = Math.hypot((frame - lastFrame) / rt, frequencyDistance / rf);
    const addedDots = Math.floor(distance / dotSpacing);
    for (let k = 1; k <= addedDots; k++) {
      const share = k / (addedDots + 1);
      dots.push([
        lastFrame + share * (frame - lastFrame),
        fromLogFrequency(log, from + share * frequencyDistance),
      ]);
    }
    if (distance < minMove) return shape;
  }
  dots.push([frame, frequency]);
  return shape;
}

/** The outline of one dot of a stroke as a polygon. */
export function brushDotOutline(
  { rt, rf, log }: BrushShape,
  [frame, frequency]: SpectralPoint,
  count = 20,
): SpectralPoint[] {
  const middle = toLogFrequency(log, frequency);
  return Array.from({ length: count }, (_, k) => {
    const angle = (2 * Math.PI * k) / count;
    return [frame + Math.cos(angle) * rt, fromLogFrequency(log, middle + Math.sin(angle) * rf)];
  });
}

function rectInterval({ f0, f1, opacity = 1 }: RectShape): FrequencyInterval {
  return [Math.min(f0, f1), Math.max(f0, f1), opacity];
}

/** Takes each ellipse at its greatest height between the two frames. */
function brushIntervals(shape: BrushShape, from: number, to: number): FrequencyInterval[] {
  const { dots, rt, rf, log, opacity = 1 } = shape;
  const intervals: FrequencyInterval[] = [];
  for (const [frame, frequency] of dots) {
    const offset = (Math.min(to, Math.max(from, frame)) - frame) / rt;
    if (Math.abs(offset) > 1) continue;
    const middle = toLogFrequency(log, frequency);
    const half = rf * Math.sqrt(1 - offset * offset);
    intervals.push([fromLogFrequency(log, middle - half), fromLogFrequency(log, middle + half), opacity]);
  }
  return intervals;
}

/** The intersections of the outline with a frame, on the frequency scale of the shape, in ascending order. */
function outlineCrossings({ points, log }: PolyShape, frame: number): number[] {
  const places: number[] = [];
  if (points.length < 3) return places;
  let [fromFrame, fromFrequency] = points[points.length - 1];
  for (const [toFrame, toFrequency] of points) {
    if (fromFrame > frame !== toFrame > frame) {
      const from = toLogFrequency(log, fromFrequency);
      const share = (frame - fromFrame) / (toFrame - fromFrame);
      places.push(from + share * (toLogFrequency(log, toFrequency) - from));
    }
    [fromFrame, fromFrequency] = [toFrame, toFrequency];
  }
  return places.sort((a, b) => a - b);
}

/** Converts intersections to intervals by the even-odd rule. */
function evenOddIntervals({ log, opacity = 1 }: PolyShape, places: readonly number[]): FrequencyInterval[] {
  const intervals: FrequencyInterval[] = [];
  for (let i = 0; i + 1 < places.length; i += 2) {
    intervals.push([fromLogFrequency(log, places[i]), fromLogFrequency(log, places[i + 1]), opacity]);
  }
  return intervals;
}

/** Edges are straight between two corners, so their extremes are at the corners. The range is split there. */
function polyIntervalsWithin(shape: PolyShape, from: number, to: number): FrequencyInterval[] {
  const corners = shape.points.flatMap(([frame]) => (frame > from && frame < to ? [frame] : []));
  const times = [from, ...corners.sort((a, b) => a - b), to];
  return times.slice(1).flatMap((end, i) => {
    const start = times[i];
    if (end === start) return [];
    const first = outlineCrossings(shape, start);
    const last = outlineCrossings(shape, end - (end - start) * 1e-6);
    const reached = first.map((place, k) => {
      const other = last[k] ?? place;
      return k % 2 === 0 ? Math.min(place, other) : Math.max(place, other);
    });
    return evenOddIntervals(shape, reached);
  });
}
