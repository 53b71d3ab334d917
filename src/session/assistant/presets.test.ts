import { expect, test } from 'vitest';
import {
  applyAssistantPreset,
  assistantPresets,
  listAssistantPresets,
  removeAssistantPreset,
  saveAssistantPreset,
} from './presets';

const preset = (name: string) => assistantPresets.find((one) => one.name === name)!;

test('merges a built-in preset with the defaults of its type', () => {
  const { repair } = preset('Podcast Host').settings;
  expect(repair).toMatchObject({
    on: true,
    items: { noise: { on: true, amount: 3 }, rumble: { on: true, amount: 5 }, hum: { on: false } },
  });
});

test('keeps measured values when a preset is applied, but does not store them', () => {
  const feature = applyAssistantPreset(null, preset('Music Feature'));
  const orig = { sourceId: 's', offset: 0, length: 9, loop: false, stretch: null, remix: null };
  const used = {
    ...feature,
    loudness: { ...feature.loudness, measured: -20.4, makeUp: 3 },
    duration: { ...feature.duration!, orig },
  };
  const bed = applyAssistantPreset(used, preset('Music Bed Under Voice'));
  expect([bed.loudness, bed.duration!.orig]).toEqual([
    { on: true, target: -26, measured: -20.4, makeUp: 0 },
    orig,
  ]);
  // The make-up gain is valid for this target only.
  expect(applyAssistantPreset(used, preset('Music Feature')).loudness.makeUp).toBe(3);
  expect(applyAssistantPreset(used, preset('Room Tone')).loudness.measured).toBe(null);

  const saved = saveAssistantPreset(saveAssistantPreset({}, 'Mine', feature), ' Mine ', used);
  const mine = listAssistantPresets('music', saved).filter(({ user }) => user);
  expect(mine.map(({ name }) => name)).toEqual(['Mine']);
  expect(mine[0].settings).toMatchObject({
    loudness: { measured: null, makeUp: 0 },
    duration: { orig: null },
  });
  expect(removeAssistantPreset(saved, 'music', 'Mine')).toEqual({});
});

test('rejects an empty name and that of a built-in preset', () => {
  const { settings } = preset('Podcast Host');
  expect(() => saveAssistantPreset(undefined, ' Podcast Host ', settings)).toThrow(/built-in preset/);
  expect(() => saveAssistantPreset(undefined, ' ', settings)).toThrow('Enter a preset name.');
});
