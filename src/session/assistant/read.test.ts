import { expect, test } from 'vitest';
import { assistantLoudnessGain, defaultAssistantSettings, durationStretchPercent } from './defaults';
import { normalizeAssistantSettings } from './read';

test('limits stored settings to the sections, values and ranges of their type', () => {
  const read = normalizeAssistantSettings({
    type: 'ambience',
    repair: { on: true },
    loudness: { on: true, target: 'x', measured: -30.66 },
    creative: { items: { reverb: { preset: 'podcast', amount: 99 }, width: { on: true, amount: 180 } } },
    ducking: { on: true, against: null, reduce: -90, generated: true },
  });
  expect(read).toEqual({
    ...defaultAssistantSettings('ambience'),
    loudness: { on: true, target: -30, measured: -30.66, makeUp: 0 },
    creative: {
      on: false,
      items: { reverb: { on: true, amount: 10, preset: 'hall' }, width: { on: true, amount: 180 } },
    },
    ducking: {
      on: true,
      against: ['dialogue'],
      sensitivity: 6,
      reduce: -40,
      fade: 800,
      generated: true,
    },
  });
  for (const type of ['speech', 'constructor', undefined]) {
    expect(normalizeAssistantSettings({ type })).toBe(null);
  }
});

test.each([
  [-16, -30.66, 14.7],
  [-23, 20, -40],
  [-23, null, 0],
])('computes the gain to a target of %d for audio at %d: %d dB', (target, measured, gain) => {
  expect(assistantLoudnessGain({ loudness: { on: true, target, measured, makeUp: 0 } })).toBe(gain);
});

test.each([
  [30, 30, null],
  [30, 25, 120],
  [400, 10, 1000],
  [30, 30.01, (30 / 30.01) * 100],
])('computes the stretch to %d seconds from %d: %d %%', (seconds, now, percent) => {
  const duration = { on: true, seconds, orig: null };
  expect(durationStretchPercent({ duration }, now * 1000, 1000)).toBe(percent);
});
