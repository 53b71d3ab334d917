import { clamp, roundTo } from '../../core/numbers';
import { defineEffect } from '../definition';
import { normalizedEnvelopeAt } from '../envelope-points';
import { contentHash, packCurvePoints } from '../kernel-data';
import {
  boolParam,
  type CurvePoint,
  choiceParam,
  curve,
  curveParam,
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
  // biome-ignore format: a preset stays on as few lines as it fills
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
  data: (values) => {
    const points = phaseCurvePoints(values);
    return [{ slot: 0, id: contentHash(points), values: packCurvePoints(points) }];
  },
});

/** Where a frequency stands on the graph, from 0 at 20 Hz to 1 at 20 kHz. */
export function phaseCurveX(frequency: number, logarithmic: boolean): number {
  return logarithmic ? Math.log(Math.max(20, frequency) / 20) / Math.log(1000) : (frequency - 20) / 19980;
}

export function phaseCurveFrequency(x: number, logarithmic: boolean): number {
  return logarithmic ? 20 * 1000 ** x : 20 + 19980 * x;
}

/** The drawn curve as the kernel follows it. */
export function phaseCurvePoints(values: ValuesOf<typeof params>): CurvePoint[] {
  const { curve, spline, range, scale } = values;
  const points = curve.map(({ f, g }) => ({ f, g: clamp(g, -range, range) })).sort((a, b) => a.f - b.f);
  if (!spline || points.length < 3) return points;
  const logarithmic = scale === 0;
  const placed = points.map(({ f, g }) => ({ t: phaseCurveX(f, logarithmic), v: g }));
  const start = placed[0].t;
  const width = placed[placed.length - 1].t - start;
  return Array.from({ length: 129 }, (_, i) => {
    const x = start + (width * i) / 128;
    return {
      f: roundTo(phaseCurveFrequency(x, logarithmic), 1),
      g: roundTo(normalizedEnvelopeAt(placed, x, true), 2),
    };
  });
}
