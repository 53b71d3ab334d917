import { expect, test } from 'vitest';
import { Prefs } from '../core/prefs';
import { defineEffect } from '../effects/definition';
import { numberParam } from '../effects/params';
import {
  deleteUserPreset,
  findMatchingPreset,
  lastValues,
  listPresets,
  rememberValues,
  saveUserPreset,
} from './presets';

const effect = defineEffect({
  id: 'test',
  name: 'Test',
  group: 'Special',
  kind: null,
  params: [numberParam('a', 'A', 0, 10, 1), numberParam('b', 'B', 0, 10, 2)],
  presets: [
    { name: 'Loud', values: { a: 9 } },
    { name: 'Soft', values: {} },
  ],
});
const names = (prefs: Prefs) => listPresets(prefs, effect).map(({ name }) => name);

test('user presets follow the built-in ones by name, and are replaced and deleted by name', () => {
  const prefs = new Prefs(null);
  saveUserPreset(prefs, effect, ' Warm ', { a: 3 });
  saveUserPreset(prefs, effect, 'Cold', { a: 4 });
  expect(saveUserPreset(prefs, effect, 'Warm', { a: 5 })).toBe('Warm');
  expect(names(prefs)).toEqual(['Loud', 'Soft', 'Cold', 'Warm']);
  expect(findMatchingPreset(prefs, effect, { a: 5 })).toMatchObject({ name: 'Warm', user: true });
  expect(findMatchingPreset(prefs, effect, { a: 3 })).toBeUndefined();
  expect(() => saveUserPreset(prefs, effect, ' ', {})).toThrow('Enter a preset name.');
  expect(() => saveUserPreset(prefs, effect, 'Loud ', {})).toThrow('"Loud" is a built-in preset.');
  deleteUserPreset(prefs, 'test', 'Warm');
  deleteUserPreset(prefs, 'test', 'Cold');
  expect(prefs.get('fxPresets')).toEqual({});
});

test('built-in presets have priority over stored ones with the same name or values, and invalid ones are ignored', () => {
  const prefs = new Prefs(null);
  const stored = [
    { name: 'Loud', values: { a: 1 } },
    { name: 'Mine', values: { a: 9 } },
    'broken',
    { name: 7 },
  ];
  prefs.values.fxPresets = { test: stored, other: 'none' };
  expect(names(prefs)).toEqual(['Loud', 'Soft', 'Mine']);
  expect(findMatchingPreset(prefs, effect, { a: 9, b: 2 })?.name).toBe('Loud');
});

test('an effect begins with its first preset, and then with what was applied last', () => {
  const prefs = new Prefs(null);
  expect(lastValues(prefs, effect)).toEqual({ a: 9, b: 2 });
  rememberValues(prefs, effect, { b: 40 });
  expect(lastValues(prefs, effect)).toEqual({ a: 1, b: 10 });
});
