/*
 * Checks the clock text of durations in both directions, with NaN for text that is no duration.
 */
import { expect, test } from 'vitest';
import { formatDurationText, parseDurationText } from './durations';

// 59.9996 s rounds to 60000 ms before it is split, so it carries into the minutes instead of
// showing 60 seconds.
test.each([
  [75.5, '1:15.500'],
  [3725, '1:02:05.000'],
  [59.9996, '1:00.000'],
  [-1, '0:00.000'],
])('formats %d s as %s', (seconds, text) => expect(formatDurationText(seconds)).toBe(text));

test.each([
  ['1:30', 90],
  ['1:00:00', 3600],
  [' 12.5 s', 12.5],
  ['.5', 0.5],
  ['', Number.NaN],
  ['1::5', Number.NaN],
  ['soon', Number.NaN],
])('parses "%s" as %d s', (text, seconds) => expect(parseDurationText(text)).toBe(seconds));
