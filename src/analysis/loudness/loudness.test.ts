import { expect, test } from 'vitest';
import { planLoudnessMatch, signedGain } from './plan';
import { readMatchLoudnessSettings } from './settings';

const podcast = { target: -16, peak: -1 };

test.each([
  // Integrated loudness, true peak, settings: action, gain, note.
  [Number.NEGATIVE_INFINITY, -90, {}, 'skip', '+0.0 dB', 'Too quiet or too short to measure'],
  [-23.3, -9, {}, 'skip', '+0.0 dB', 'Already within tolerance'],
  [-23.3, -0.5, { limit: false }, 'gain', '-0.5 dB', 'Limited to -23.8 LUFS by the true peak ceiling'],
  [-20, -20, {}, 'gain', '-3.0 dB', ''],
  [-30, -3, podcast, 'limit', '+14.0 dB', 'Gain with limiting'],
  [
    -30,
    -3,
    { ...podcast, limit: false },
    'gain',
    '+2.0 dB',
    'Limited to -28.0 LUFS by the true peak ceiling',
  ],
  [
    -28,
    -1,
    { ...podcast, limit: false },
    'gain',
    '+0.0 dB',
    'Limited to -28.0 LUFS by the true peak ceiling',
  ],
])('%s LUFS with peaks of %s dB and %j: %s', (integrated, truePeakDb, stored, action, gain, note) => {
  const plan = planLoudnessMatch({ integrated, truePeakDb }, readMatchLoudnessSettings(stored));
  expect([plan.action, signedGain(plan), plan.note]).toEqual([action, gain, note]);
});

test('invalid stored settings are clamped or replaced by defaults', () => {
  const stored = { preset: 'loudest', target: 'x', tolerance: -3, peak: 40, lookMs: 1e9, limit: 'no' };
  expect(readMatchLoudnessSettings(stored)).toEqual({
    ...readMatchLoudnessSettings(null),
    tolerance: 0,
    peak: 0,
    lookMs: 50,
  });
});
