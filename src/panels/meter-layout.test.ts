/*
 * Checks the meter's geometry from stored preferences to pixels, including values that are out of
 * order or invalid.
 */
import { expect, test } from 'vitest';
import { Prefs } from '../core/prefs';
import { layOutMeter, readMeterSettings } from './meter-layout';

function layOut(width: number, height: number, values: Record<string, unknown> = {}) {
  const prefs = new Prefs(null);
  // Writes the values directly, so that a test can store invalid ones too.
  Object.assign(prefs.values, values);
  return layOutMeter(width, height, readMeterSettings(prefs));
}

test('the zones begin at their levels, and the caution zone never above the warning zone', () => {
  // 30 of the 630 pixels are not part of the bars. The other 600 show 60 dB at 10 pixels each, so
  // 480 is -12 dB and 570 is -3 dB.
  expect(layOut(630, 90)).toMatchObject({ horizontal: true, length: 600, cautionAt: 480, warningAt: 570 });
  expect(layOut(630, 90, { meterCaution: -6, meterWarning: -9 })).toMatchObject({
    cautionAt: 510,
    warningAt: 510,
  });
  expect(layOut(630, 90, { meterWarning: 6 })).toMatchObject({ warningAt: 600 });
  expect(layOut(90, 324)).toMatchObject({ horizontal: false, length: 300 });
});

// Labels need 22 pixels each. For 24 dB on 100 pixels, 3 dB take 12.5 and 6 dB take 25, so every
// second tick is labelled.
test.each([
  { range: 24, length: 600, ticks: 9, labels: [-24, -21, -18, -15, -12, -9, -6, -3, 0] },
  { range: 24, length: 100, ticks: 9, labels: [-24, -18, -12, -6, 0] },
  { range: 120, length: 600, ticks: 11, labels: [-120, -108, -96, -84, -72, -60, -48, -36, -24, -12, 0] },
  // An invalid range, such as from a settings file, would draw millions of ticks.
  { range: 1e9, length: 200, ticks: 21, labels: [-54, -45, -36, -27, -18, -9, 0] },
])('a range of $range dB on $length pixels', ({ range, length, ticks, labels }) => {
  const layout = layOut(length + 30, 20, { meterRange: range });
  expect(layout.ticks.length).toBe(ticks);
  expect(layout.ticks.filter(({ labelled }) => labelled).map(({ db }) => db)).toEqual(labels);
});
