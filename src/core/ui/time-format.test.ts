/*
 * Pins the text of each time format, the notations that are parsed, and the steps and labels of
 * rulers. The tables hold known values in seconds, which `rate` converts to samples. The round
 * trips sweep 2,000 positions at a time for texts that change when they are parsed and formatted
 * again.
 */
import { describe, expect, test } from 'vitest';
import { formatRulerSeconds, pickBeatRulerStep, pickTimeRulerStep } from './ruler-steps';
import { formatTimeText, parseTimeText, timeFormats } from './time-format';

const rate = 48000;
const seconds = [0, 1.5, 60, 61.5, 600, 3725.25, -1.5];

// With smpte2997df, 61.5 seconds are frame 1843. One minute has skipped 2 numbers by then, so it
// counts as 1845: 61 seconds and 15 frames.
test.each([
  ['decimal', '0:00.000 0:01.500 1:00.000 1:01.500 10:00.000 1:02:05.250 -0:01.500'],
  ['compact', '00:00:00.000 00:00:01.500 00:01:00.000 00:01:01.500 00:10:00.000 01:02:05.250 -00:00:01.500'],
  ['samples', '0 72000 2880000 2952000 28800000 178812000 -72000'],
  ['smpte5994', '00:00:00:00 00:00:01:29 00:00:59:56 00:01:01:26 00:09:59:24 01:02:01:31 -00:00:01:29'],
  ['smpte5994df', '00:00:00;00 00:00:01;29 00:00:59;56 00:01:01;30 00:10:00;00 01:02:05;15 -00:00:01;29'],
  ['smpte30', '00:00:00:00 00:00:01:15 00:01:00:00 00:01:01:15 00:10:00:00 01:02:05:07 -00:00:01:15'],
  ['smpte2997', '00:00:00:00 00:00:01:14 00:00:59:28 00:01:01:13 00:09:59:12 01:02:01:15 -00:00:01:14'],
  ['smpte2997df', '00:00:00;00 00:00:01;14 00:00:59;28 00:01:01;15 00:10:00;00 01:02:05;07 -00:00:01;14'],
  ['smpte25', '00:00:00:00 00:00:01:12 00:01:00:00 00:01:01:12 00:10:00:00 01:02:05:06 -00:00:01:12'],
  ['smpte24', '00:00:00:00 00:00:01:12 00:01:00:00 00:01:01:12 00:10:00:00 01:02:05:06 -00:00:01:12'],
  ['smpte2398', '00:00:00:00 00:00:01:11 00:00:59:22 00:01:01:10 00:09:59:09 01:02:01:12 -00:00:01:11'],
  ['bars', '1:1.00 1:4.00 31:1.00 31:4.00 301:1.00 1863:3.50 -1:4.00'],
  ['frames', '00:00:00:00 00:00:01:06 00:01:00:00 00:01:01:06 00:10:00:00 01:02:05:03 -00:00:01:06'],
])('%s', (format, texts) => {
  // Only the `frames` format reads `fps`: 1.5 seconds are 18 frames, shown as 01:06.
  const options = { fps: 12 };
  expect(seconds.map((time) => formatTimeText(time * rate, rate, format, options)).join(' ')).toBe(texts);
});

// A number that doesn't fit the notation of its format is read as clock time: 12.5 in samples and
// 3.5 in bars are seconds. In bars, 2:2.5 is 5.5 beats of half a second, hence 2.75.
test.each([
  ['decimal', '1:30.5', 90.5],
  ['decimal', ' 90.5 ', 90.5],
  ['decimal', '1:02:05.25', 3725.25],
  ['decimal', '-1:30', -90],
  ['decimal', '1:2:3:4', Number.NaN],
  ['decimal', '', Number.NaN],
  ['decimal', '1-2', Number.NaN],
  ['decimal', 'two', Number.NaN],
  ['samples', '48000', 1],
  ['samples', '12.5', 12.5],
  ['samples', '48,000', 1],
  ['decimal', '0:02,5', 2.5],
  ['decimal', '１：０２．５', 62.5],
  ['smpte30', '00:00:01:15', 1.5],
  ['smpte30', '00:00:01.15', 1.5],
  ['smpte30', '1:00', 60],
  ['smpte2997df', '00:01:00;02', 2882880 / rate],
  ['smpte2997df', '00:10:00:00', 28799971 / rate],
  ['bars', '2:2.5', 2.75],
  ['bars', '3', 4],
  ['bars', '3.5', 3.5],
])('%s parses "%s"', (format, text, expected) => {
  expect(parseTimeText(text, rate, format)).toBe(Math.round(expected * rate));
});

test.each([
  [0, '0:0.00'],
  [1.25, '0:2.50'],
  [4, '2:0.00'],
])('%f seconds of music last %s', (seconds, text) => {
  // Lengths count bars and beats from 0: 1.25 seconds are 2.5 beats, so 0:2.50, where a position
  // would be 1:3.50.
  const options = { isLength: true };
  expect(formatTimeText(seconds * rate, rate, 'bars', options)).toBe(text);
  expect(parseTimeText(text, rate, 'bars', options)).toBe(seconds * rate);
  expect(parseTimeText('2', rate, 'bars', options)).toBe(4 * rate);
});

describe('a formatted time is parsed and formatted to the same text', () => {
  const frameFormats = timeFormats.filter(({ id }) => id.startsWith('smpte') || id === 'frames');
  test.each(frameFormats)('$id', ({ id }) => {
    for (const rate of [44100, 48000]) {
      const options = { fps: 23.976 };
      // Texts are compared instead of samples, because all samples within one video frame share a
      // text.
      const text = (frame: number) => formatTimeText(frame, rate, id, options);
      // Steps of 3395 samples reach past two minutes at both rates, so drop-frame formats cross
      // minutes that skip numbers.
      const wrong = Array.from({ length: 2000 }, (_, n) => text(n * 97 * 35)).filter(
        (typed) => text(parseTimeText(typed, rate, id, options)) !== typed,
      );
      expect(wrong).toEqual([]);
    }
  });

  test.each([
    [120, 100],
    [130, 100],
    [97.3, 1000],
    [130, 10],
    [130, 12],
  ])('bars at %f beats a minute with %i ticks', (tempo, subdivisions) => {
    // Even 10 ticks are written with two digits, so .07 must be read as tick 7, not as 7
    // hundredths of a beat.
    const options = { tempo, subdivisions };
    const text = (frame: number) => formatTimeText(frame, rate, 'bars', options);
    const wrong = Array.from({ length: 2000 }, (_, n) => text(n * 1237)).filter(
      (typed) => text(parseTimeText(typed, rate, 'bars', options)) !== typed,
    );
    expect(wrong).toEqual([]);
  });
});

test('rulers have round steps, and labels with as few digits as these need', () => {
  expect(pickTimeRulerStep(0.01)).toBe(1);
  expect(pickTimeRulerStep(100)).toBe(10800);
  // At one decimal, 59.96 rounds up to 60.0 and must carry into the minutes.
  expect([5, 59.96, 75.5].map((time) => formatRulerSeconds(time, 1))).toEqual(['5.0', '1:00.0', '1:15.5']);
  expect(formatRulerSeconds(0.25, 0.05)).toBe('0.25');
  expect(formatRulerSeconds(3660, 60)).toBe('1:01:00');
  expect(formatRulerSeconds(7370.005, 0.005)).toBe('2:02:50.005');
  // A beat at this tempo lasts 24000 samples, so the division gives steps in beats: 0.25 is one of
  // the 4 ticks.
  const step = (framesPerPixel: number) =>
    pickBeatRulerStep(framesPerPixel, rate, { tempo: 120, subdivisions: 4 }) / 24000;
  expect([100, 600, 3000, 20000].map(step)).toEqual([0.25, 0.5, 4, 16]);
});
