import { expect, test } from 'vitest';
import { defaultShortcuts } from './keyboard-map';
import { normalizeShortcut } from './shortcuts';

test.each([false, true])('no two commands have the same default key (on Apple devices: %s)', (apple) => {
  const keys = [...defaultShortcuts.values()].flat().map((key) => normalizeShortcut(key, apple));
  expect(keys.filter((key, i) => keys.indexOf(key) < i)).toEqual([]);
});
