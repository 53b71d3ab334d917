import { describe, expect, test } from 'vitest';
import { migratePrefs, Prefs, prefsStorageKey, unreadablePrefsKey } from './prefs';

/** A fake of localStorage whose writes can fail. */
function createStorage(initial: Record<string, unknown> | string = {}) {
  const entries = new Map([
    [prefsStorageKey, typeof initial === 'string' ? initial : JSON.stringify(initial)],
  ]);
  return {
    full: false,
    getItem: (key: string) => entries.get(key) ?? null,
    setItem(key: string, value: string) {
      if (this.full) throw new DOMException('Full', 'QuotaExceededError');
      entries.set(key, value);
    },
    get prefs() {
      return JSON.parse(entries.get(prefsStorageKey)!);
    },
  };
}

type TestStorage = ReturnType<typeof createStorage>;

const openPrefs = (storage: TestStorage) => new Prefs(storage as unknown as Storage);

function changesOf(prefs: Prefs): string[] {
  const keys: string[] = [];
  prefs.on('change', (key) => keys.push(key));
  return keys;
}

test('every read of a default returns a new copy', () => {
  const prefs = new Prefs(null);
  prefs.get('snap').ruler = false;
  expect(prefs.get('snap').ruler).toBe(true);
  expect(prefs.get('constructor' as never)).toBeUndefined();
});

test.each([
  ['snap', null],
  ['recent', {}],
  ['tempo', '120'],
  ['favorites', 'all'],
  ['inputMap', [1, null]],
] as const)('an invalid stored value of %s (%j) is ignored', (key, value) => {
  const prefs = openPrefs(createStorage({ [key]: value }));
  expect(prefs.get(key)).toEqual(new Prefs(null).get(key));
});

test('the valid parts of stored objects and arrays are kept', () => {
  const prefs = openPrefs(
    createStorage({
      mixPasteSettings: { type: 'insert', copied: '80', loops: 5 },
      workspaceOrder: ['Radio', 7, 'Classic'],
      zoomPresets: { 1: 30, 2: 'all' },
      shortcuts: { a: ['Q', null], b: [] },
    }),
  );
  expect(prefs.get('mixPasteSettings')).toMatchObject({
    type: 'insert',
    copied: 100,
    existing: 100,
    loops: 5,
  });
  expect(prefs.get('workspaceOrder')).toEqual(['Radio', 'Classic']);
  expect(prefs.get('zoomPresets')).toEqual({ 1: 30 });
  expect(prefs.get('shortcuts')).toEqual({ b: [] });
});

describe('change events', () => {
  test('are sent for a change to the same value', () => {
    const prefs = new Prefs(null);
    const changes = changesOf(prefs);
    prefs.set('tempo', 120);
    expect(changes).toEqual(['tempo']);
  });

  test('are sent only for settings that a reset changes', () => {
    const prefs = openPrefs(createStorage({ theme: 'dark' }));
    const changes = changesOf(prefs);
    prefs.reset(['tempo', 'theme']);
    prefs.reset();
    expect(changes).toEqual(['theme']);
  });

  test('are sent for all settings that an import sets or resets, old keys first', () => {
    const storage = createStorage({ recent: [{ name: 'a.wav' }], tempo: 90 });
    const prefs = openPrefs(storage);
    const changes = changesOf(prefs);
    prefs.replaceAll({ theme: 'dark', recent: [] });
    expect(changes).toEqual(['recent', 'tempo', 'theme']);
    expect(prefs.get('tempo')).toBe(120);
    expect(storage.prefs).toEqual({ recent: [{ name: 'a.wav' }], theme: 'dark' });
  });
});

describe('two tabs', () => {
  test('keep each other’s settings', () => {
    const storage = createStorage();
    const [one, other] = [openPrefs(storage), openPrefs(storage)];
    one.set('favorites', ['Louder']);
    other.set('tempo', 90);
    one.reset(['favorites']);
    other.set('theme', 'dark');
    expect(storage.prefs).toEqual({ tempo: 90, theme: 'dark' });
  });

  test('replace each other’s settings by an import, except for those of the device', () => {
    const storage = createStorage();
    const [one, other] = [openPrefs(storage), openPrefs(storage)];
    other.set('tempo', 90);
    other.set('recent', [{ name: 'b.wav' }]);
    one.replaceAll({ theme: 'dark' });
    expect(storage.prefs).toEqual({ theme: 'dark', recent: [{ name: 'b.wav' }] });
  });
});

test('a full storage is reported once, and failed changes are stored with the next write', () => {
  const storage = createStorage();
  const prefs = openPrefs(storage);
  let reports = 0;
  prefs.on('unsaved', () => reports++);
  storage.full = true;
  prefs.set('tempo', 90);
  prefs.set('theme', 'dark');
  storage.full = false;
  prefs.set('hud', false);
  expect(reports).toBe(1);
  expect(storage.prefs).toEqual({ tempo: 90, theme: 'dark', hud: false });
});

test.each(['{"tempo": 90', '[1]', '"text"'])('unreadable settings (%s) are backed up', (text) => {
  const storage = createStorage(text);
  openPrefs(storage).set('tempo', 100);
  expect(storage.prefs).toEqual({ tempo: 100 });
  expect(storage.getItem(unreadablePrefsKey)).toBe(text);
});

test.each([
  ['an old key', { assistPresets: [1] }, { soundAssistantPresets: [1] }],
  [
    'an old key beside its newer one',
    { assistPresets: [1], soundAssistantPresets: [2] },
    { soundAssistantPresets: [2] },
  ],
  ['an old command', { shortcuts: { 'window.assist': ['A'] } }, { shortcuts: { 'window.assistant': ['A'] } }],
  [
    'an old panel beside layouts that cannot be walked',
    {
      layouts: {
        A: null,
        B: { t: 'row' },
        C: { t: 'col', c: [{ t: 'group', tabs: ['assist'], a: 'assist' }] },
      },
    },
    {
      layouts: {
        A: null,
        B: { t: 'row' },
        C: { t: 'col', c: [{ t: 'group', tabs: ['assistant'], a: 'assistant' }] },
      },
    },
  ],
])('%s is migrated', (_, before, after) => {
  expect(migratePrefs(before)).toEqual(after);
});

test('entries that two tabs add, change and remove are merged', () => {
  const storage = createStorage({
    recent: [{ path: '/a' }, { path: '/b' }],
    shortcuts: { x: ['F9'], y: ['F10'] },
  });
  const [one, other] = [openPrefs(storage), openPrefs(storage)];
  one.set('recent', [{ path: '/new' }, { path: '/a' }, { path: '/b' }]);
  other.set('recent', [{ path: '/a' }]);
  expect(storage.prefs.recent).toEqual([{ path: '/a' }, { path: '/new' }]);
  one.set('shortcuts', { x: ['F8'], y: ['F10'], z: ['F7'] });
  other.set('shortcuts', { x: ['F9'] });
  expect(storage.prefs.shortcuts).toEqual({ x: ['F8'], z: ['F7'] });
  one.set('inputMap', [1, 1]);
  expect(one.get('inputMap')).toEqual([1, 1]);
});
