import { defineEffect } from '../definition';
import { easedPoints } from '../envelope-points';
import { curveGainAt } from '../filter-design';
import { contentHash, packCurvePoints } from '../kernel-data';
import {
  boolParam,
  type CurvePoint,
  choiceParam,
  curve,
  curveParam,
  decibelParam,
  sizeParam,
} from '../params';

export const fftFilter = defineEffect({
  id: 'fftFilter',
  name: 'FFT Filter',
  group: 'Filter and EQ',
  about:
    'Draw a frequency curve and the filter follows it. Click to add a point, drag to move it, double-click to remove it. A larger FFT size gives sharper edges, at the cost of latency and smearing.',
  kind: 16,
  params: [
    sizeParam('fftSize', 'FFT Size', [512, 1024, 2048, 4096, 8192, 16384, 32768], 4096, {
      section: 'Advanced',
    }),
    choiceParam('scale', 'Scale', ['Logarithmic', 'Linear']),
    decibelParam('gain', 'Master Gain', -24, 24, 0, { section: 'Advanced' }),
    curveParam('curve', 'Curve', -100, 24, curve([20, 0], [20000, 0]), 'dB', { order: -1 }),
    boolParam('spline', 'Spline Curves'),
  ],
  // biome-ignore format: compact presets
  presets: [
    { name: 'Flat', values: {} },
    { name: 'Telephone Voice', values: {
      curve: curve([20, -60], [250, -60], [400, 0], [3000, 0], [4000, -60], [20000, -60]),
    } },
    { name: 'Rumble and Hiss Trim', values: {
      curve: curve([20, -40], [60, -40], [100, 0], [9000, 0], [14000, -18], [20000, -30]),
    } },
    { name: 'Presence Lift', values: {
      curve: curve([20, 0], [1500, 0], [3500, 4], [6000, 2], [20000, 0]),
    } },
    { name: 'Cut 1 kHz Band', values: {
      fftSize: 8192, curve: curve([20, 0], [900, 0], [950, -40], [1050, -40], [1100, 0], [20000, 0]),
    } },
    { name: 'Low Pass 5 kHz', values: { curve: curve([20, 0], [5000, 0], [6000, -60], [20000, -60]) } },
  ],
  layout: { collapsed: ['Advanced'], order: [null, 'Advanced'] },
  exactCurve: (values, count) => {
    const frequencies = Array.from({ length: count }, (_, i) => 20 * 1000 ** (i / (count - 1)));
    return levelsAt(values, frequencies);
  },
  latency: ({ fftSize }) => fftSize,
  data: ({ curve, spline }) => [
    { slot: 0, id: contentHash([spline, curve]), values: packCurvePoints(splinedCurve(curve, spline)) },
  ],
  response: (values, frequencies) => levelsAt(values, frequencies).map((level) => level + values.gain),
});

interface DrawnFilter {
  readonly curve: readonly CurvePoint[];
  readonly spline: boolean;
  readonly scale: number;
}

/** The gain of the drawn curve at each frequency, in dB. */
function levelsAt({ curve, spline, scale }: DrawnFilter, frequencies: ArrayLike<number>): Float32Array {
  const points = splinedCurve(curve, spline);
  const logarithmic = spline || scale === 0;
  return Float32Array.from(frequencies, (frequency) => curveGainAt(points, frequency, logarithmic));
}

/** The breakpoints of the curve for the kernel, which interpolates linearly. */
function splinedCurve(curve: readonly CurvePoint[], spline: boolean): readonly CurvePoint[] {
  const points = curve.toSorted((a, b) => a.f - b.f);
  if (!spline || points.length < 3) return points;
  const eased = easedPoints(points.map(({ f, g }) => ({ t: Math.log(f), v: g })));
  return eased.map(({ t, v }) => ({ f: Math.exp(t), g: v }));
}
