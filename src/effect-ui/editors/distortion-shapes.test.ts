/*
 * Checks the curve calculations behind the distortion graph: agreement with the audio kernel,
 * edits of a partly visible curve, grid labels and linked half-waves.
 */
import { expect, test } from 'vitest';
import { applyEffect } from '../../../dsp/effects/test-effect';
import { distortion } from '../../effects/catalogue/distortion';
import { normalizeValues } from '../../effects/values';
import {
  anchorCurve,
  distortionAxis,
  distortionCurveFor,
  distortionShape,
  drawnCurveAt,
  withHiddenPoints,
} from './distortion-shapes';

test.each([0, 1, 2, 3, 4, 5, 6])('curve %i matches the kernel', (kind) => {
  // Takes a sample from the middle of a constant signal, away from its start and end.
  const steady = (level: number) => {
    const sound = new Float32Array(4000).fill(level);
    return applyEffect(distortion, { positive: kind, drive: 6 }, [sound])[0][2000];
  };
  // With 6 dB of drive, about a factor of 2, the loudest level reaches 1.4 and so tests the curves
  // above full scale too.
  for (const level of [0.05, 0.3, 0.7]) {
    expect(steady(level)).toBeCloseTo(distortionShape(kind, level * 10 ** (6 / 20)), 3);
  }
});

test('keeps points outside of the graph', () => {
  const gated = distortion.presets.find(({ name }) => name === 'Gated Fuzz')!.values.posCurve!;
  // An unedited curve must come back exactly, without the interpolated start point that the graph
  // adds.
  for (const dbRange of [-36, -48, -120]) {
    const axis = distortionAxis({ linearScale: false, dbRange });
    expect(withHiddenPoints(anchorCurve(gated, axis), gated, axis)).toEqual(gated);
  }
  const axis = distortionAxis({ linearScale: false, dbRange: -48 });
  const raised = withHiddenPoints(anchorCurve(gated, axis).with(0, { x: -48, y: -20 }), gated, axis);
  // The moved start is stored as a real point, so -54 dB lies halfway between -60 and -20.
  expect([-60, -54, -48].map((x) => drawnCurveAt(raised, x))).toEqual([-60, -40, -20]);
});

test('labels every second level from the top', () => {
  const labels = (values: object) =>
    distortionAxis({ ...distortion.defaults, ...values }).ticks.map(({ label }) => label);
  // Steps of 20 dB give lines at -20, -40, -60 and -80; the bottom itself gets none.
  expect(labels({ dbRange: -100 })).toEqual(['-20', '', '-60', '']);
  expect(labels({ dbRange: -30 })).toEqual(['-10', '']);
  expect(labels({ linearScale: true })).toEqual(['0.75', '0.5', '0.25']);
});

test('linked half-waves share a curve', () => {
  const values = normalizeValues(distortion, { positive: 2, negative: 6, drive: 0 });
  const curve = distortionCurveFor(values, 'negative');
  expect(curve).toMatchObject({ mirrored: true, kind: 2, drawn: false });
  // The negative side keeps its own choice while linked, and it returns once the link ends.
  expect(distortionCurveFor({ ...values, symmetric: false }, 'negative').kind).toBe(6);
});
