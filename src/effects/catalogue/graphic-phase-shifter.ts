import { clamp } from '../../core/numbers';
import { defineEffect } from '../definition';
import { easedPoints, resamplePoints } from '../envelope-points';
import { contentHash, packCurvePoints } from '../kernel-data';
import {
  boolParam,
  type CurvePoint,
  choiceParam,
  curve,
  curveParam,
  type RangePoint,
  sizeParam,
  type ValuesOf,
} from '../params';

const params = [
  choiceParam('channel', 'Channel', ['Left', 'Right', 'Both']),
  sizeParam('fftSize', 'FFT Size', [256, 512, 1024, 2048, 4096, 8192, 16384], 2048),
  choiceParam('scale', 'Scale', ['Logarithmic', 'Linear']),
  curveParam('curve', 'Phase Shift', -360, 360, curve([20, 0], [20000, 0]), 'deg'),
  choiceParam(
    'range',
    'Range',
    [
      { value: 180, label: '180°' },
      { value: 360, label: '360°' },
    ],
    180,
  ),
  boolParam('spline', 'Spline Curves'),
];

export const graphicPhaseShifter = defineEffect({
  id: 'graphicPhaseShifter',
  name: 'Graphic Phase Shifter',
  group: 'Stereo Imagery',
  kind: 112,
  params,
  // biome-ignore format: compact presets
  presets: [
    { name: 'No Shift', values: {} },
    { name: 'Quarter Turn Left', values: { curve: curve([20, 90], [20000, 90]) } },
    { name: 'Invert Lows on Right', values: {
      channel: 1, curve: curve([20, 180], [150, 180], [300, 0], [20000, 0]),
    } },
    { name: 'Gentle Phase Tilt', values: { channel: 2, curve: curve([20, 0], [20000, 90]) } },
    { name: 'Wide Phase Spread', values: {
      curve: curve([20, 0], [500, 60], [2000, -60], [8000, 60], [20000, 0]),
    } },
    { name: 'Smooth Full Turn', values: {
      range: 360, spline: true, curve: curve([20, 0], [1000, 180], [20000, 360]),
    } },
  ],
  latency: ({ fftSize }) => fftSize,
  exactCurve: (values, count) => resamplePoints(graphPoints(values), count, { smooth: isCurved(values) }),
  data: (values) => {
    const points = phaseCurvePoints(values);
    return [{ slot: 0, id: contentHash(points), values: packCurvePoints(points) }];
  },
});

/** The position of a frequency on the graph, from 0 at 20 Hz to 1 at 20 kHz. */
export function phaseCurveX(frequency: number, logarithmic: boolean): number {
  return logarithmic ? Math.log(Math.max(20, frequency) / 20) / Math.log(1000) : (frequency - 20) / 19980;
}

export function phaseCurveFrequency(x: number, logarithmic: boolean): number {
  return logarithmic ? 20 * 1000 ** x : 20 + 19980 * x;
}

type Values = ValuesOf<typeof params>;

/** Whether the curve is interpolated smoothly. Two points are connected by a straight line. */
const isCurved = ({ spline, curve }: Values) => spline && curve.length > 2;

/** The drawn points in graph coordinates, clamped to the range. */
function graphPoints({ curve, range, scale }: Values): RangePoint[] {
  return curve
    .map(({ f, g }) => ({ t: phaseCurveX(f, scale === 0), v: clamp(g, -range, range) }))
    .sort((a, b) => a.t - b.t);
}

/** The breakpoints of the curve for the kernel, which interpolates linearly. */
function phaseCurvePoints(values: Values): CurvePoint[] {
  const points = graphPoints(values);
  return (isCurved(values) ? easedPoints(points) : points).map(({ t, v }) => ({
    f: phaseCurveFrequency(t, values.scale === 0),
    g: v,
  }));
}
