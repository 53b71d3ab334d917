import { describe, expect, test } from 'vitest';
import {
  besselPrototype,
  biquadDbAt,
  butterworthCascade,
  cascadeResponseDb,
  correctGraphicEqGains,
  curveGainAt,
  designScientificFilter,
  groupDelayMs,
  highShelfBiquad,
  linearTransferAt,
  lowShelfBiquad,
  minimumFilterOrder,
  monotoneCurveAt,
  narrowestTransition,
  notchCutBiquad,
  octaveSpacingQ,
  peakBiquad,
  phaseResponseDeg,
  proportionalPeakBiquad,
} from '.';

const rate = 48000;

describe('filter sections', () => {
  test.each([
    { name: 'bell', section: peakBiquad(rate, 1000, 1, 12), levels: { 500: 3.93, 1000: 12, 2000: 3.96 } },
    {
      name: 'proportional bell',
      section: proportionalPeakBiquad(rate, 1000, 1, 12),
      levels: { 500: 7.45, 1000: 12, 2000: 7.42 },
    },
    {
      name: 'proportional cut',
      section: proportionalPeakBiquad(rate, 1000, 1, -12),
      levels: { 500: -7.45, 1000: -12, 2000: -7.42 },
    },
    { name: 'notch', section: notchCutBiquad(rate, 1000, 20, -30), levels: { 500: -0.01, 1000: -30 } },
    { name: 'notch without a boost', section: notchCutBiquad(rate, 1000, 20, 9), levels: { 1000: 0 } },
    {
      name: 'low shelf',
      section: lowShelfBiquad(rate, 200, Math.SQRT1_2, 6),
      levels: { 5: 6, 200: 3, 9000: 0 },
    },
    {
      name: 'high shelf',
      section: highShelfBiquad(rate, 4000, Math.SQRT1_2, -6),
      levels: { 100: 0, 4000: -3, 23999: -6 },
    },
  ])('$name', ({ section, levels }) => {
    for (const [frequency, level] of Object.entries(levels)) {
      expect(biquadDbAt(section, Number(frequency), rate), `${frequency} Hz`).toBeCloseTo(level, 1);
    }
  });

  test('Butterworth filters fall by 6 dB per octave and order', () => {
    const lengths = [0, 1, 3, 8, 12].map((order) => butterworthCascade(rate, 1000, order, true).length);
    expect(lengths).toEqual([1, 1, 2, 4, 4]);
    for (const order of [1, 3, 8]) {
      const levels = cascadeResponseDb(butterworthCascade(rate, 60, order, true), [7.5, 15, 60, 2000], rate);
      expect(levels[2]).toBeCloseTo(-3.01, 2);
      expect(levels[1] - levels[0]).toBeCloseTo(6.02 * order, 0);
      expect(levels[3]).toBeCloseTo(0, 1);
    }
  });
});

describe('Scientific Filter', () => {
  test.each([
    {
      name: 'Butterworth',
      values: { type: 0, mode: 0, order: 5 },
      levels: { 0: 0, 1000: -3.01, 4000: -61.15 },
    },
    { name: 'even Chebyshev', values: { type: 1, mode: 0, order: 4 }, levels: { 0: -1, 1000: -1 } },
    { name: 'odd Chebyshev', values: { type: 1, mode: 0, order: 5 }, levels: { 0: 0, 1000: -1 } },
    { name: 'Bessel', values: { type: 2, mode: 1, order: 6 }, levels: { 1000: -3.01, 24000: 0 } },
    { name: 'band pass', values: { mode: 2, order: 3 }, levels: { 1000: -3.01, 1984.87: 0, 4000: -3.01 } },
    { name: 'band stop', values: { mode: 3, order: 4 }, levels: { 0: 0, 1000: -3.01, 4000: -3.01 } },
    {
      name: 'steep band at low frequencies',
      values: { mode: 2, order: 7, cutoff: 22, highCutoff: 102 },
      levels: { 22: -3.01, 544: -116.15 },
    },
    {
      name: 'crossed band edges',
      values: { mode: 2, cutoff: 4000, highCutoff: 1000 },
      levels: { 1000: -3.01, 4040: -3.01 },
    },
  ])('$name', ({ values, levels }) => {
    const sections = designScientificFilter(values, rate);
    const frequencies = Object.keys(levels).map(Number);
    const found = cascadeResponseDb(sections, frequencies, rate);
    Object.values(levels).forEach((level, i) =>
      expect(found[i], `${frequencies[i]} Hz`).toBeCloseTo(level, 1),
    );
  });

  test('Bessel filters have a constant group delay in the passband', () => {
    const delays = (type: number) =>
      groupDelayMs(designScientificFilter({ type, order: 8 }, rate), [50, 500, 900], rate);
    const [low, middle, edge] = delays(2);
    expect(middle / low).toBeCloseTo(1, 2);
    expect(edge / low).toBeCloseTo(1, 2);
    expect(delays(0)[2]).toBeGreaterThan(1.5 * delays(0)[0]);
    const [lead, lag] = phaseResponseDeg(
      designScientificFilter({ type: 0, order: 2 }, rate),
      [1, 1000],
      rate,
    );
    expect(lead).toBeCloseTo(0, 0);
    expect(lag).toBeCloseTo(-90, 1);
    expect(besselPrototype(3).real).toBeCloseTo(-1.3227, 4);
  });

  test('finds the order that a transition needs, and the transition that an order has', () => {
    const goal = { type: 0, mode: 0, cutoff: 1000, highCutoff: 4000, transition: 1000, stopAtten: 40 };
    const { order, met } = minimumFilterOrder(goal, rate);
    expect({ order, met }).toEqual({ order: 7, met: true });
    const width = narrowestTransition({ ...goal, order }, rate)!;
    expect(width).toBeGreaterThan(800);
    expect(width).toBeLessThan(1000);
    expect(minimumFilterOrder({ ...goal, transition: 10 }, rate)).toEqual({ order: 8, met: false });
    expect(narrowestTransition({ ...goal, mode: 1, order: 1, stopAtten: 120 }, rate)).toBeNull();
  });
});

describe('graphic equalizer', () => {
  const octaves = [31.5, 63, 125, 250, 500, 1000, 2000, 4000, 8000, 16000];
  const q = octaveSpacingQ(1);
  const responseOf = (gains: readonly number[], at = rate) =>
    cascadeResponseDb(
      gains.map((gain, i) => proportionalPeakBiquad(at, octaves[i], q, gain)),
      octaves,
      at,
    );

  test('follows the sliders', () => {
    const smile = [5, 5, 2.8, 1.3, 0.3, 0, 0.3, 1.3, 2.8, 5];
    const levels = responseOf(correctGraphicEqGains(smile, octaves, q, rate));
    smile.forEach((level, i) => expect(Math.abs(levels[i] - level)).toBeLessThan(0.1));
  });

  test('stays close to the sliders if gains reach their limits', () => {
    const gains = correctGraphicEqGains([0, 0, 0, 0, 0, 12, 0, 0, 0, 0], octaves, q, rate);
    expect(Math.min(...gains)).toBeGreaterThanOrEqual(-6);
    const levels = responseOf(gains);
    expect(levels[5]).toBeGreaterThan(10);
    expect(levels[5]).toBeLessThan(12.1);
    expect(Math.max(levels[4], levels[6])).toBeLessThan(1.5);
  });

  test('ignores bands close to half the sample rate', () => {
    const gains = correctGraphicEqGains([0, 0, 0, 0, 0, 0, 0, 0, 6, 6], octaves, q, 32000);
    expect(gains[9]).toBe(0);
    expect(responseOf(gains, 32000)[8]).toBeCloseTo(6, 1);
  });
});

describe('drawn curves', () => {
  test('interpolates over log or linear frequency', () => {
    const points = [
      { f: 10000, g: -20 },
      { f: 100, g: 0 },
      { f: Number.NaN, g: 3 },
    ];
    expect(curveGainAt(points, 1000)).toBeCloseTo(-10, 6);
    expect(curveGainAt(points, 5050, false)).toBeCloseTo(-10, 6);
    expect([10, 20000].map((f) => curveGainAt(points, f))).toEqual([0, -20]);
    expect(curveGainAt([], 1000)).toBe(0);
  });

  test('interpolates a transfer curve smoothly without overshoot', () => {
    const points = [
      { x: -60, y: -60 },
      { x: -30, y: -20 },
      { x: 0, y: -20 },
    ];
    for (let x = -30; x <= 0; x += 3) expect(monotoneCurveAt(points, x)).toBeCloseTo(-20, 9);
    for (let x = -60; x < -30; x++) {
      expect(monotoneCurveAt(points, x + 1)).toBeGreaterThan(monotoneCurveAt(points, x));
    }
    expect(monotoneCurveAt(points, -70)).toBe(-70);
    expect(linearTransferAt([{ x: -20, y: -10 }], -50)).toBe(-40);
    expect(linearTransferAt(points.slice(0, 2), 0)).toBe(20);
  });
});
