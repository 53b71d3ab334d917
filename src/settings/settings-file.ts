import { UserError } from '../core/command';
import { formatLocalDate } from '../core/local-time';
import { prefDefaults } from '../core/pref-defaults';
import { deviceOnlyPrefKeys, type Prefs, withoutDeviceFields } from '../core/prefs';
import { isRecord } from '../core/setting-validators';

/** All changed settings, except for those that depend on the device. */
export interface SettingsFile {
  kind: 'quavelle-settings';
  version: number;
  exported: string;
  prefs: Record<string, unknown>;
}

const fileKind = 'quavelle-settings';
const fileVersion = 1;
const keyPattern = /^[a-z][\w.-]{0,63}$/i;

export function exportSettingsFile({ values }: Prefs, now = new Date()): SettingsFile {
  const shared = Object.entries(values)
    .filter(([key]) => !deviceOnlyPrefKeys.includes(key))
    .map(([key, value]) => [key, withoutDeviceFields(key, value)]);
  return {
    kind: fileKind,
    version: fileVersion,
    exported: now.toISOString(),
    prefs: Object.fromEntries(shared),
  };
}

export function settingsFileName(now = new Date()): string {
  return `Quavelle Settings ${formatLocalDate(now)}.json`;
}

/**
 * Returns the valid settings of a file, and the keys of the others. Throws if it is not a settings file, or a newer
 * one.
 */
export function parseSettingsFile(file: unknown): { values: Record<string, unknown>; skipped: string[] } {
  if (!isRecord(file) || file.kind !== fileKind || !isRecord(file.prefs)) {
    throw new UserError('The file is not a Quavelle settings file.');
  }
  if (Number(file.version) > fileVersion) {
    throw new UserError('These settings were exported by a newer version of Quavelle.');
  }
  const entries = Object.entries(file.prefs);
  const isAccepted = ([key, value]: [string, unknown]) =>
    keyPattern.test(key) && !deviceOnlyPrefKeys.includes(key) && matchesDefaultType(key, value);
  return {
    values: Object.fromEntries(
      entries.filter(isAccepted).map(([key, value]) => [key, withoutDeviceFields(key, value)]),
    ),
    skipped: entries.filter((entry) => !isAccepted(entry)).map(([key]) => key),
  };
}

/** Compares only the outermost type. The validator of the setting checks the rest. */
function matchesDefaultType(key: string, value: unknown): boolean {
  if (!Object.hasOwn(prefDefaults, key)) return true;
  const expected = typeOf(prefDefaults[key as keyof typeof prefDefaults]);
  const actual = typeOf(value);
  if (expected === 'null') return ['null', 'object', 'list'].includes(actual);
  return actual === expected || (actual === 'null' && expected === 'object');
}

function typeOf(value: unknown): string {
  if (value === null) return 'null';
  // Numbers such as 1e999 are parsed as infinite.
  if (typeof value === 'number' && !Number.isFinite(value)) return 'none';
  return Array.isArray(value) ? 'list' : typeof value;
}
