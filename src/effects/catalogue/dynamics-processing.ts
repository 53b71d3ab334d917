import { defineEffect } from '../definition';
import { linearTransferAt, monotoneCurveAt } from '../filter-design';
import { contentHash } from '../kernel-data';
import { msToFrames } from '../lookahead';
import {
  boolParam,
  choiceParam,
  decibelParam,
  frequencyParam,
  inSection,
  type TransferPoint,
  timeParam,
  transfer,
  transferParam,
} from '../params';

/** The lowest level on the graph, in dB. */
const minLevel = -100;

export const dynamicsProcessing = defineEffect({
  id: 'dynamicsProcessing',
  name: 'Dynamics Processing',
  group: 'Amplitude and Compression',
  about:
    'Draw what level comes out for each level that goes in: flatten the curve above a level to compress or limit, steepen it below a level to expand or gate. During the preview a dot shows the level that passes through.',
  kind: 39,
  params: [
    transferParam('curve', 'Transfer Curve', minLevel, transfer([-100, -100], [-20, -20], [0, -13.3])),
    ...inSection('Detector', [
      choiceParam('detection', 'Detection', ['Peak', 'RMS']),
      timeParam('attack', 'Attack Time', 0.1, 500, 2),
      timeParam('release', 'Release Time', 1, 5000, 120),
      timeParam('lookahead', 'Look-Ahead Time', 0, 20, 2),
      boolParam('link', 'Link Channels', true),
    ]),
    ...inSection('Detector Band', [
      boolParam('bandLimit', 'Band Limit Detector'),
      frequencyParam('lowCut', 'Low Cut', 20, 20000, 100),
      frequencyParam('highCut', 'High Cut', 20, 20000, 10000),
    ]),
    decibelParam('makeup', 'Make-up Gain', -30, 30, 0, { section: 'Output' }),
    boolParam('spline', 'Spline Curves', false, { hidden: true }),
  ],
  enabledIf: { lowCut: ({ bandLimit }) => bandLimit, highCut: ({ bandLimit }) => bandLimit },
  // biome-ignore format: compact presets
  presets: [
    { name: 'Compressor 3:1', values: { curve: transfer([-100, -100], [-20, -20], [0, -13.3]) } },
    { name: 'Gentle Compressor 2:1', values: {
      curve: transfer([-100, -100], [-30, -30], [0, -15]), detection: 1, attack: 10, release: 250, makeup: 4,
    } },
    { name: 'Limiter -1 dB', values: {
      curve: transfer([-100, -100], [-1, -1], [0, -1]), attack: 0, release: 80, lookahead: 5,
    } },
    { name: 'Expander 1:2', values: {
      curve: transfer([-100, -100], [-70, -100], [-40, -40], [0, 0]), detection: 1, release: 200,
    } },
    { name: 'Noise Gate -50 dB', values: {
      curve: transfer([-100, -100], [-51, -100], [-50, -50], [0, 0]), attack: 0, release: 150, lookahead: 3,
    } },
    { name: 'De-Esser Band', values: {
      curve: transfer([-100, -100], [-32, -32], [0, -24]), attack: 0, release: 60, bandLimit: true, lowCut: 4500,
    } },
    { name: 'Lift Quiet Passages', values: {
      curve: transfer([-100, -100], [-70, -70], [-50, -40], [-20, -20], [0, 0]), detection: 1, attack: 20,
      release: 400,
    } },
    { name: 'Broadcast Squash', values: {
      curve: transfer([-100, -100], [-60, -60], [-30, -24], [-12, -12], [0, -8]), detection: 1, attack: 5,
      release: 150, lookahead: 4, bandLimit: true, lowCut: 80, highCut: 12000, makeup: 4,
    } },
  ],
  readout: true,
  layout: {
    tabs: [
      { label: 'Dynamics', sections: ['Output'], editor: true },
      { label: 'Settings', sections: ['Detector', 'Detector Band'] },
    ],
  },
  exactCurve: (values, count) =>
    Float32Array.from({ length: count }, (_, i) => curveAt(values, minLevel * (1 - i / (count - 1)))),
  transfer: (values, level) => curveAt(values, level) + values.makeup,
  latency: ({ lookahead }, rate) => msToFrames(lookahead, rate),
  data: ({ curve, spline }) => {
    const points = dynamicsCurvePoints(curve, spline);
    const values = Float32Array.from(points.flatMap(({ x, y }) => [x, y]));
    return [{ slot: 0, id: contentHash(points), values }];
  },
});

interface DrawnLevels {
  readonly curve: readonly TransferPoint[];
  readonly spline: boolean;
}

function curveAt({ curve, spline }: DrawnLevels, level: number): number {
  return (spline ? monotoneCurveAt : linearTransferAt)(curve, level);
}

/** The breakpoints of the curve for the kernel, which interpolates linearly. */
export function dynamicsCurvePoints(
  curve: readonly TransferPoint[],
  spline: boolean,
): readonly TransferPoint[] {
  const points = curve.toSorted((a, b) => a.x - b.x);
  if (!spline || points.length < 3) return points;
  const last = points[points.length - 1];
  const smooth: TransferPoint[] = [];
  for (let x = points[0].x; x < last.x; x += 0.5) smooth.push({ x, y: monotoneCurveAt(points, x) });
  return [...smooth, last];
}
