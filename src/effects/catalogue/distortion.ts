import { dbToGain, gainToDb } from '../../core/decibels';
import { defineEffect } from '../definition';
import { contentHash } from '../kernel-data';
import {
  boolParam,
  choiceParam,
  decibelParam,
  frequencyParam,
  inSection,
  percentParam,
  qParam,
  type TransferPoint,
  transfer,
  transferParam,
} from '../params';

/** The waveshaping curves for a half-wave. The last one is drawn by the user. */
export const distortionCurveShapes = [
  'Clean',
  'Soft Saturate',
  'Hard Clip',
  'Tube Warmth',
  'Diode Knee',
  'Wave Fold',
  'Cut Off',
  'Drawn Curve',
];

const floorDb = -120;

function drawnCurveParam<const Id extends string>(id: Id, label: string) {
  return transferParam(id, label, floorDb, transfer([floorDb, floorDb], [0, 0]), { extendEnds: true });
}

export const distortion = defineEffect({
  id: 'distortion',
  name: 'Distortion',
  group: 'Special',
  kind: 90,
  params: [
    decibelParam('drive', 'Drive', 0, 48, 12),
    ...inSection('Curves', [
      choiceParam('positive', 'Positive Curve', distortionCurveShapes, 1),
      choiceParam('negative', 'Negative Curve', distortionCurveShapes, 1),
      boolParam('symmetric', 'Symmetric', true),
      percentParam('curveSmoothing', 'Curve Smoothing', 0),
      percentParam('timeSmoothing', 'Time Smoothing', 0),
    ]),
    ...inSection('Post Filter', [
      boolParam('filter', 'Post Filter'),
      choiceParam('filterType', 'Filter Type', ['Low Pass', 'High Pass', 'Band Pass']),
      frequencyParam('filterFreq', 'Frequency', 20, 20000, 8000),
      qParam('filterQ', 'Q', 0.1, 10, 0.71),
    ]),
    percentParam('mix', 'Mix', 100),
    decibelParam('output', 'Output Gain', -24, 12, 0),
    drawnCurveParam('posCurve', 'Positive Drawn Curve'),
    drawnCurveParam('negCurve', 'Negative Drawn Curve'),
    decibelParam('dbRange', 'dB Range', -120, -12, -60, { step: 1 }),
    boolParam('linearScale', 'Linear Scale'),
  ],
  // biome-ignore format: compact presets
  presets: [
    { name: 'Default', values: {} },
    { name: 'Gentle Expander Knee', values: {
      drive: 0, positive: 7,
      posCurve: transfer([-120, -120], [-60, -60], [-24, -24], [-12, -9], [-6, -5], [0, -3]),
    } },
    { name: 'Gated Fuzz', values: {
      drive: 6, positive: 7, output: -2,
      posCurve: transfer([-120, -120], [-60, -60], [-36, -60], [-30, -12], [-12, -4], [0, -2]),
    } },
    { name: 'Warm Saturation', values: { drive: 6, positive: 3, symmetric: false, curveSmoothing: 30 } },
    { name: 'Gritty Edge', values: { drive: 18, positive: 4, output: -4 } },
    { name: 'Square Fuzz', values: { drive: 36, positive: 2, filter: true, filterFreq: 5000, output: -6 } },
    { name: 'Half Wave Buzz', values: {
      drive: 20, positive: 2, negative: 6, symmetric: false, filter: true, filterType: 1, filterFreq: 200,
      output: -3,
    } },
    { name: 'Lo-Fi Radio', values: {
      drive: 24, positive: 2, filter: true, filterType: 2, filterFreq: 1500, filterQ: 1.2, output: -2,
    } },
    { name: 'Folded Synth', values: { drive: 18, positive: 5, output: -3 } },
    { name: 'Smooth Leveling', values: { drive: 10, timeSmoothing: 60 } },
  ],
  latency: () => 27,
  data: ({ posCurve, negCurve }) =>
    [posCurve, negCurve].map((curve, slot) => ({
      slot,
      id: contentHash(curve),
      values: distortionCurveTable(curve),
    })),
});

/** The lookup table covers 20 octaves of amplitude, each with so many linear steps. */
const octaveSteps = 128;
const tableOctaves = 20;

/** The input amplitude of entry `k`, from 2^-20 to 1. */
export function distortionTableLevel(k: number): number {
  return 2 ** (Math.floor(k / octaveSteps) - tableOctaves) * (1 + (k % octaveSteps) / octaveSteps);
}

/** Samples a drawn curve for the lookup table: the output amplitude of each entry. */
export function distortionCurveTable(curve: readonly TransferPoint[]): Float32Array<ArrayBuffer> {
  const points = curve.toSorted((a, b) => a.x - b.x);
  const first = points[0];
  const last = points[points.length - 1];
  let next = 1;
  const outputAt = (x: number) => {
    if (x <= first.x) return x + first.y - first.x;
    if (x >= last.x) return last.y;
    while (points[next].x < x) next++;
    const from = points[next - 1];
    const to = points[next];
    return from.y + ((to.y - from.y) * (x - from.x)) / (to.x - from.x);
  };
  return Float32Array.from({ length: tableOctaves * octaveSteps + 1 }, (_, k) => {
    return dbToGain(outputAt(gainToDb(distortionTableLevel(k))));
  });
}
