/*
 * Tests the export and import of settings as plain objects, without reading or writing real files.
 * The cases cover which settings leave the device, which are accepted from a file, and which files
 * are rejected as a whole.
 */
import { expect, test } from 'vitest';
import { Prefs } from '../core/prefs';
import { exportSettingsFile, parseSettingsFile, settingsFileName } from './settings-file';

/**
 * `more` is spread last, so a test can replace the version.
 */
const file = (prefs: Record<string, unknown>, more = {}) => ({
  kind: 'quavelle-settings',
  version: 1,
  prefs,
  ...more,
});

test('a file contains the changed settings, except for those of the device', () => {
  const prefs = new Prefs(null);
  // `recent` and `inputDevice` belong to the device and must be missing from the export. `own` is
  // not among the expected omissions and is kept.
  prefs.values = { theme: 'dark', recent: [{ name: 'a.wav' }], inputDevice: 'mic', own: { kept: true } };
  // Noon on 5 January in local time: the file name uses the local date, while `exported` is in
  // UTC.
  const now = new Date(2026, 0, 5, 12);
  expect(exportSettingsFile(prefs, now)).toEqual({
    kind: 'quavelle-settings',
    version: 1,
    exported: now.toISOString(),
    prefs: { theme: 'dark', own: { kept: true } },
  });
  expect(settingsFileName(now)).toBe('Quavelle Settings 2026-01-05.json');
});

test('the location of batch exports, and whether they overwrite files, are never shared', () => {
  const exports = { format: 'flac', location: 'ombrix', dir: '/theirs', collision: 'overwrite' };
  const prefs = new Prefs(null);
  prefs.values = { batchExport: exports };
  expect(exportSettingsFile(prefs).prefs).toEqual({ batchExport: { format: 'flac' } });
  // The import removes the same fields again, so a file that contains them can't bring them in.
  const { values } = parseSettingsFile(file({ batchExport: exports, matchLoudnessExport: exports }));
  expect(values).toEqual({ batchExport: { format: 'flac' }, matchLoudnessExport: { format: 'flac' } });
  prefs.values = { batchExport: { format: 'wav', dir: '/mine' } };
  prefs.replaceAll(values);
  // The format comes from the file, while the folder that was set on this device survives.
  expect(prefs.get('batchExport')).toEqual({ format: 'flac', dir: '/mine' });
});

test.each([
  ['theme', 'dark', true],
  ['recent', [], false],
  ['historyLimit', '200', false],
  ['historyLimit', 100, true],
  ['historyLimit', JSON.parse('1e999'), false],
  ['favorites', [], true],
  ['favorites', 'all', false],
  ['snap', null, true],
  ['snap', [], false],
  ['unknown', { any: 'thing' }, true],
  ['1key', 1, false],
  ['k'.repeat(64), 1, true],
  ['k'.repeat(65), 1, false],
  ['constructor', 1, true],
])('%s with the value %j is accepted: %s', (key, value, taken) => {
  const { values, skipped } = parseSettingsFile(file({ [key]: value }));
  // Each key ends up in exactly one of the two lists. A number that parses as infinite is skipped,
  // a key may have 64 characters but not 65, and `constructor` counts as unknown because only the
  // defaults' own keys are compared.
  expect([Object.keys(values), skipped]).toEqual(taken ? [[key], []] : [[], [key]]);
});

test.each([
  [{ prefs: {} }, 'not a Quavelle settings file'],
  [file([] as never), 'not a Quavelle settings file'],
  [null, 'not a Quavelle settings file'],
  [file({}, { version: 2 }), 'newer version'],
])('rejects %j: %s', (value, message) => {
  expect(() => parseSettingsFile(value)).toThrow(message);
});

test('accepts a version that is a string', () => {
  // The version is converted to a number before it is compared, so `'1'` is not newer than 1.
  expect(parseSettingsFile(file({ tempo: 90 }, { version: '1' })).values).toEqual({ tempo: 90 });
});
