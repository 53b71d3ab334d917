import { expect, test } from 'vitest';
import { getEffect } from '../../effects/registry';
import { normalizeValues } from '../../effects/values';
import { audioTypes } from './choices';
import { defaultAssistantSettings, mergeAssistantSettings } from './defaults';
import { assistantPresets } from './presets';
import type { AudioType, SoundAssistantSettings } from './settings';
import { assistantEffectSteps, assistantRackSlots } from './steps';

function settingsOf(type: AudioType, patch: object) {
  return mergeAssistantSettings(defaultAssistantSettings(type), patch) as SoundAssistantSettings;
}

function only(id: string, item: object) {
  const off = { noise: { on: false }, rumble: { on: false }, dynamics: { on: false }, reverb: { on: false } };
  return { on: true, items: { ...off, [id]: { on: true, ...item } } };
}

test('converts a preset to effects in a fixed order, with a limiter after an equalizer', () => {
  const { settings } = assistantPresets.find(({ name }) => name === 'Podcast Host')!;
  const slots = assistantRackSlots({ ...settings, volume: { level: -6, mute: false } });
  expect(slots.map(({ id }) => id)).toEqual(['sa-rumble', 'sa-noise', 'sa-dynamics', 'sa-eq', 'sa-loudness']);
  expect(slots.map(({ values }) => values)).toMatchObject([
    { hpFreq: 95, hpSlope: 4 },
    { amount: 34 },
    { threshold: -23, ratio: 4.2, makeup: 4.2, expOn: true },
    { hpFreq: 80, band1On: false, band2Gain: -2.7, band4Gain: 2.7, hsGain: 1.8 },
    { inputBoost: 0, ceiling: -1, truePeak: 1 },
  ]);
});

test.each<[string, AudioType, object, string, object]>([
  [
    'a strong high-pass',
    'dialogue',
    { repair: only('rumble', { amount: 10 }) },
    'rumble',
    { hpFreq: 150, hpSlope: 6 },
  ],
  [
    'a gentle high-pass',
    'dialogue',
    { repair: only('rumble', { amount: 6 }) },
    'rumble',
    { hpFreq: 106, hpSlope: 4 },
  ],
  ['a width in percent', 'ambience', { creative: only('width', { amount: 180 }) }, 'width', { width: 180 }],
  ['a pan', 'sfx', { pan: { on: true, value: -60 } }, 'pan', { centerPan: -60, width: 100 }],
  [
    'the gain to the target',
    'music',
    { loudness: { on: true, target: -16, measured: -30.66 } },
    'loudness',
    { inputBoost: 14.7, ceiling: -1, truePeak: 1 },
  ],
])('makes one step for %s', (_, type, patch, id, values) => {
  const steps = assistantEffectSteps(settingsOf(type, patch));
  expect(steps).toMatchObject([{ id, values }]);
});

test('makes only steps with valid values for their effects', () => {
  const everythingOn = (value: unknown): unknown =>
    value && typeof value === 'object' && !Array.isArray(value)
      ? Object.fromEntries(
          Object.entries(value).map(([name, field]) => [name, name === 'on' || everythingOn(field)]),
        )
      : value;
  const steps = audioTypes.flatMap(({ id }) => {
    const settings = everythingOn(defaultAssistantSettings(id)) as SoundAssistantSettings;
    return assistantEffectSteps({ ...settings, volume: { level: 3, mute: false } }, { volume: true });
  });
  expect(new Set(steps.map(({ id }) => id)).size).toBe(12);
  for (const { effect, values } of steps) {
    expect(normalizeValues(getEffect(effect)!, values), effect).toMatchObject(values);
  }
});
