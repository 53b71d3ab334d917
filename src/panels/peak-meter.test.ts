import { beforeEach, expect, test } from 'vitest';
import { gainToDb } from '../core/decibels';
import { PeakMeter } from './peak-meter';

let meter: PeakMeter;
beforeEach(() => {
  meter = new PeakMeter();
});

const left = () => meter.channels[0];

test.each([8, 16, 50])('levels fall by 20 dB per second when drawn every %d ms', (frameMs) => {
  meter.push([0.5], 1000, true);
  for (let now = 1000 + frameMs; now <= 2000; now += frameMs) meter.decay(now, true);
  expect(gainToDb(left().level)).toBeCloseTo(gainToDb(0.5) - 20, 0);
  expect(meter.channels[1].level).toBe(left().level);
  for (let now = 2000; now <= 8000; now += frameMs) meter.decay(now, true);
  expect([left().level, meter.isDecaying(false)]).toEqual([0, false]);
});

test('a lower peak replaces the hold after 1.5 s, and the hold decays after 2.5 s', () => {
  meter.push([0.8], 1000, true);
  meter.push([0.2], 2500, true);
  expect(left().hold).toBe(0.8);
  meter.push([0.2], 2501, true);
  expect(left().hold).toBe(0.2);
  meter.decay(5001, true);
  expect(left().hold).toBe(0.2);
  meter.decay(5101, true);
  expect(gainToDb(left().hold)).toBeCloseTo(gainToDb(0.2) - 2);
});

test('recovers from infinite and NaN levels', () => {
  meter.push([Number.POSITIVE_INFINITY, Number.NaN], 1000, true);
  expect(meter.channels.map(({ clip }) => clip)).toEqual([true, false]);
  for (let now = 1100; now <= 12000; now += 100) meter.decay(now, true);
  expect(meter.isDecaying(true)).toBe(false);
});

test('static holds and clip flags stay until a reset', () => {
  meter.push([0.998, 0.999], 1000, false);
  for (let now = 1100; now < 9000; now += 100) meter.push([0.1], now, false);
  expect(meter.channels.map(({ hold, clip }) => [hold, clip])).toEqual([
    [0.998, false],
    [0.999, true],
  ]);
  meter.reset();
  expect(meter.channels.map(({ hold, valley, clip }) => [hold, valley, clip])).toEqual([
    [0, 1, false],
    [0, 1, false],
  ]);
  expect(left().level).toBeGreaterThan(0);
});
