import { describe, expect, test } from 'vitest';
import { blurMask, dilateMask, rasterizeSpectralSelection, spectralMaskPlan } from './mask';
import {
  addBrushDot,
  type BrushShape,
  type SpectralSelection,
  type SpectralShape,
  shapeBounds,
  shapeIntervalsWithin,
} from './shapes';

const rate = 48000;

function select(...shapes: SpectralShape[]): SpectralSelection {
  return { channels: [true], shapes };
}

/** The bins that a selection covers in each column, without soft edges. */
function markedBins(selection: SpectralSelection): number[][] {
  const { start, first, ...plan } = spectralMaskPlan(selection, rate)!;
  const options = { ...plan, first: start + first, rate, growBins: 0, growCols: 0 };
  const mask = rasterizeSpectralSelection(selection, options);
  const bins = plan.n / 2 + 1;
  return Array.from({ length: plan.cols }, (_, column) =>
    [...mask.subarray(column * bins, (column + 1) * bins).entries()].flatMap(([bin, w]) =>
      w > 0 ? [bin] : [],
    ),
  );
}

const stroke = (frame: number): BrushShape => ({
  type: 'brush',
  dots: [[frame, 1000]],
  rt: 20,
  rf: 0.5,
  log: true,
});

describe('returns the frequencies of', () => {
  const bow: SpectralShape = {
    type: 'poly',
    log: true,
    points: [[0, 100], [100, 6400], [100, 100], [0, 6400]], // biome-ignore format: corners
  };
  test.each<[string, SpectralShape, number, number[][]]>([
    [
      'a rectangle that was dragged downwards, in ascending order',
      { type: 'rect', t0: 0, t1: 9, f0: 900, f1: 300 },
      9,
      [[300, 900, 1]],
    ],
    ['a polygon whose edges are straight on the logarithmic scale', bow, 25, [[283, 2263, 1]]],
    ['a polygon with two corners: none', { ...bow, points: [[0, 1], [9, 9]] }, 5, []], // biome-ignore format: corners
    ['a brush stroke, which is an ellipse', { ...stroke(0), opacity: 0.5 }, 12, [[758, 1320, 0.5]]],
    ['a brush stroke beyond its radius: none', stroke(0), 21, []],
  ])('%s', (_, shape, frame, expected) => {
    const intervals = shapeIntervalsWithin(shape, frame, frame + 0.001);
    expect(intervals.map((interval) => interval.map((v) => (v > 1 ? Math.round(v) : v)))).toEqual(expected);
  });
});

test('fast strokes have no gaps, and tiny movements add no dots', () => {
  const shape = stroke(0);
  addBrushDot(shape, 20, 1000);
  expect(shape.dots.map(([frame]) => Math.round(frame))).toEqual([0, 7, 13, 20]);
  addBrushDot(shape, 20.6, 1000);
  expect(shape.dots.length).toBe(4);
  expect(shapeBounds(shape)).toMatchObject({ t0: -20, t1: 40 });
});

test.each<[string, (frame: number) => SpectralShape]>([
  ['box', (frame) => ({ type: 'rect', t0: frame, t1: frame + 40, f0: 500, f1: 2000 })],
  ['stroke', stroke],
  [
    'slanted strip',
    (frame) => ({
      type: 'poly',
      log: false,
      points: [[frame, 500], [frame + 40, 2000], [frame + 42, 2000], [frame + 2, 500]], // biome-ignore format: corners
    }),
  ],
])('a %s that lies between two columns is not missed', (_, shapeAt) => {
  for (let frame = 10_000; frame < 10_600; frame += 37.3) {
    const selection = select(shapeAt(frame));
    const { n } = spectralMaskPlan(selection, rate)!;
    const bins = new Set(markedBins(selection).flat());
    for (const frequency of [750, 1000, 1375]) expect(bins).toContain(Math.round((frequency * n) / rate));
  }
});

test('the mask covers the columns from the start to the end of the selection', () => {
  const selection = select({ type: 'rect', t0: 96_000, t1: 288_000, f0: 1000, f1: 2000 });
  const columns = markedBins(selection);
  const { start, first, hop } = spectralMaskPlan(selection, rate)!;
  const frames = columns.flatMap((bins, column) => (bins.length > 0 ? [start + first + column * hop] : []));
  expect([frames[0], frames.at(-1)]).toEqual([96_000, 288_000]);
  expect([columns[10][0], columns[10].at(-1)]).toEqual([43, 85]);
  expect(spectralMaskPlan(select({ type: 'rect', t0: 100, t1: 200, f0: 0, f1: 9 }), rate)?.start).toBe(-3996);
});

test.each([
  ['a long hum', 48_000, { t0: 0, t1: 480_000, f0: 40, f1: 60 }, [240_000, 50], [240_000, 110]],
  ['a short hum', 48_000, { t0: 0, t1: 24_000, f0: 40, f1: 60 }, [12_000, 50], [12_000, 110]],
  ['a short hum at 8 kHz', 8000, { t0: 0, t1: 4000, f0: 40, f1: 60 }, [2000, 50], [2000, 85]],
  ['a lip smack', 48_000, { t0: 48_000, t1: 48_240, f0: 2000, f1: 9000 }, [48_120, 5000], [47_520, 5000]],
  ['a beep at 8 kHz', 8000, { t0: 8000, t1: 12_000, f0: 900, f1: 1100 }, [10_000, 1000], [7600, 1000]],
])('the mask of %s does not reach the sound beside it', (_, rate, box, inside, beside) => {
  const selection = select({ type: 'rect', ...box });
  const { start, first, cols, hop, n } = spectralMaskPlan(selection, rate)!;
  const mask = rasterizeSpectralSelection(selection, { first: start + first, cols, hop, n, rate });
  const weightAt = ([frame, frequency]: number[]) => {
    const column = Math.round((frame - start - first) / hop);
    return mask[column * (n / 2 + 1) + Math.round((frequency * n) / rate)];
  };
  expect([inside, beside].map(weightAt)).toEqual([1, 0]);
});

test('long and short shapes together get the default window size', () => {
  const line: SpectralShape = { type: 'rect', t0: 0, t1: 480_000, f0: 40, f1: 60 };
  const click: SpectralShape = { type: 'rect', t0: 9000, t1: 9100, f0: 0, f1: 24_000 };
  const sizes = [[line], [click], [line, click]].map(
    (shapes) => spectralMaskPlan({ channels: [], shapes }, rate)!.n,
  );
  expect(sizes).toEqual([8192, 512, 2048]);
});

test('the mask is dilated, then blurred, with the outermost bins repeated', () => {
  const mask = new Float32Array(5 * 5);
  mask[2 * 5] = 1;
  dilateMask(mask, 5, 1, 1);
  expect([...mask]).toEqual([0, 0, 0, 0, 0, 1, 1, 0, 0, 0, 1, 1, 0, 0, 0, 1, 1, 0, 0, 0, 0, 0, 0, 0, 0]);
  blurMask(mask, 5, 1, 1);
  expect([...mask.subarray(10, 15)].map((weight) => Math.round(weight * 9))).toEqual([9, 6, 3, 0, 0]);
  expect([...mask.subarray(0, 5)].map((weight) => Math.round(weight * 9))).toEqual([3, 2, 1, 0, 0]);
});
