import { Emitter } from './emitter';
import { type PrefDefaults, prefDefaults, validatePref } from './pref-defaults';
import { isRecord } from './setting-validators';
import { mergeThreeWay } from './three-way-merge';

type Values = Record<string, unknown>;

/** The localStorage key of the settings. The page itself reads `theme` there before the first paint. */
export const prefsStorageKey = 'quavelle:prefs';

/** The localStorage key for a backup of unreadable settings, which the next save overwrites. */
export const unreadablePrefsKey = 'quavelle:prefs:unreadable';

/** Settings of this device only. They are never exported to settings files. */
export const deviceOnlyPrefKeys: readonly string[] = [
  'recent',
  'exportFolder',
  'mediaFolder',
  'inputDevice',
  'outputDevice',
];

/** Fields for the storage locations of this device, by the setting that contains them. They are not exported either. */
const deviceOnlyFields: ReadonlyMap<string, readonly string[]> = new Map(
  ['batchExport', 'matchLoudnessExport'].map((key) => [key, ['location', 'dir', 'collision']]),
);

/** Removes the fields of this device from a setting that is exported or imported. */
export function withoutDeviceFields(key: string, value: unknown): unknown {
  const own = deviceOnlyFields.get(key);
  if (!own || !isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).filter(([field]) => !own.includes(field)));
}

/** The keys of all boolean settings. */
export type BooleanPref = {
  [Key in keyof PrefDefaults]: PrefDefaults[Key] extends boolean ? Key : never;
}[keyof PrefDefaults];

/** Settings of a single window, which are not synchronized with other tabs. */
const windowPrefKeys: ReadonlySet<string> = new Set(['workspace', 'prefsCategory', 'shortcutSet']);

interface PrefsEvents {
  /** With `isRemote`, another tab has made the change. */
  change: [key: string, value: unknown, isRemote?: boolean];
  /** A write has failed: settings last only until the page closes. Sent once. */
  unsaved: [];
}

/**
 * The settings. Reads fall back to `prefDefaults`. Every change is stored at once, merged with what other tabs have
 * stored meanwhile; their changes are applied here as they come.
 */
export class Prefs extends Emitter<PrefsEvents> {
  readonly storage: Storage | null;
  values: Values;
  /** Keys that were changed in this tab and are not stored yet. */
  readonly #unsaved = new Set<string>();
  /** Whether the browser denies access to localStorage. */
  readonly #isStorageBlocked: boolean;
  #reportedUnsaved = false;

  /** Without storage, settings last until the page closes. */
  constructor(storage?: Storage | null) {
    super();
    this.storage = storage === undefined ? localStorageOrNull() : storage;
    this.#isStorageBlocked = storage === undefined && this.storage === null;
    this.values = this.#read() ?? {};
    globalThis.addEventListener?.('storage', ({ key, storageArea }: StorageEvent) => {
      if (key === prefsStorageKey && storageArea === this.storage) this.#applyStored();
    });
  }

  /** Returns the stored value or, if there is none or it is invalid, a copy of the default. */
  get<Key extends keyof PrefDefaults>(key: Key): PrefDefaults[Key] {
    const stored = Object.hasOwn(this.values, key) ? validatePref(key, this.values[key]) : undefined;
    if (stored !== undefined) return stored as PrefDefaults[Key];
    const fallback = Object.hasOwn(prefDefaults, key) ? prefDefaults[key] : undefined;
    return (typeof fallback === 'object' ? structuredClone(fallback) : fallback) as PrefDefaults[Key];
  }

  set<Key extends keyof PrefDefaults>(key: Key, value: PrefDefaults[Key]): void {
    const stored = typeof value === 'object' && this.storage ? this.#read()?.[key] : undefined;
    this.values[key] = stored === undefined ? value : mergeThreeWay(this.values[key], value, stored);
    this.#save([key]);
    this.emit('change', key, this.values[key]);
  }

  toggle(key: BooleanPref): void {
    this.set(key, !this.get(key));
  }

  /** Resets these settings, or all of them, to their defaults. */
  reset(keys: readonly string[] = Object.keys(this.values)): void {
    const removed = keys.filter((key) => Object.hasOwn(this.values, key));
    if (removed.length === 0) return;
    for (const key of removed) delete this.values[key];
    this.#save(removed);
    for (const key of removed) this.emit('change', key, this.get(key as keyof PrefDefaults));
  }

  /** Replaces all settings, as an import does, except for those of this device. */
  replaceAll(values: Values): void {
    const before = Object.keys(this.values);
    const kept = Object.fromEntries(
      deviceOnlyPrefKeys
        .filter((key) => Object.hasOwn(this.values, key))
        .map((key) => [key, this.values[key]]),
    );
    const imported = structuredClone(values);
    for (const [key, fields] of deviceOnlyFields) {
      const own = this.values[key];
      if (!isRecord(own)) continue;
      const ownEntries = fields.filter((field) => field in own).map((field) => [field, own[field]]);
      imported[key] = {
        ...(withoutDeviceFields(key, imported[key]) as object),
        ...Object.fromEntries(ownEntries),
      };
    }
    this.values = migratePrefs({ ...imported, ...kept });
    const changed = new Set([...before, ...Object.keys(this.values)]);
    // Settings that other tabs have changed meanwhile are replaced, too, except for this device's own keys.
    const storedKeys = Object.keys(this.#read() ?? {}).filter((key) => !deviceOnlyPrefKeys.includes(key));
    this.#save([...changed, ...storedKeys].filter((key) => !Object.hasOwn(kept, key)));
    for (const key of changed) this.emit('change', key, this.get(key as keyof PrefDefaults));
  }

  #read(): Values | null {
    let text: string | null = null;
    try {
      text = this.storage?.getItem(prefsStorageKey) ?? null;
      const stored: unknown = JSON.parse(text ?? '{}');
      if (isRecord(stored)) return migratePrefs(stored);
    } catch {
      // Handled below: whatever the reason, the text could not be read.
    }
    this.#backUpUnreadable(text);
    return null;
  }

  /** Applies what another tab has stored. */
  #applyStored(): void {
    const stored = this.#read() ?? {};
    const keys = new Set([...Object.keys(this.values), ...Object.keys(stored)]);
    for (const key of keys) {
      if (windowPrefKeys.has(key) || this.#unsaved.has(key)) continue;
      if (JSON.stringify(stored[key]) === JSON.stringify(this.values[key])) continue;
      if (Object.hasOwn(stored, key)) this.values[key] = stored[key];
      else delete this.values[key];
      this.emit('change', key, this.get(key as keyof PrefDefaults), true);
    }
  }

  #backUpUnreadable(text: string | null): void {
    if (!text) return;
    try {
      this.storage?.setItem(unreadablePrefsKey, text);
    } catch {
      // The storage is full. The original remains until the next save.
    }
  }

  /** Writes only the keys that this tab has changed, so that changes by other tabs remain. */
  #save(changedKeys: readonly string[]): void {
    if (!this.storage) {
      if (this.#isStorageBlocked) this.#reportUnsaved();
      return;
    }
    for (const key of changedKeys) this.#unsaved.add(key);
    const stored = this.#read() ?? {};
    for (const key of this.#unsaved) {
      if (Object.hasOwn(this.values, key)) stored[key] = this.values[key];
      else delete stored[key];
    }
    try {
      this.storage.setItem(prefsStorageKey, JSON.stringify(stored));
      this.#unsaved.clear();
    } catch {
      this.#reportUnsaved();
    }
  }

  #reportUnsaved(): void {
    if (this.#reportedUnsaved) return;
    this.#reportedUnsaved = true;
    this.emit('unsaved');
  }
}

/** Renames the settings, commands and panels of older versions. Changes the record in place and returns it. */
export function migratePrefs(values: Values): Values {
  moveKey(values, 'assistPresets', 'soundAssistantPresets');
  moveKey(values, 'assistCollapsed', 'soundAssistantCollapsed');
  if (isRecord(values.shortcuts)) moveKey(values.shortcuts, 'window.assist', 'window.assistant');
  if (isRecord(values.layouts)) Object.values(values.layouts).forEach(renameAssistPanel);
  return values;
}

function moveKey(values: Values, from: string, to: string): void {
  if (!Object.hasOwn(values, from)) return;
  values[to] ??= values[from];
  delete values[from];
}

function renameAssistPanel(node: unknown): void {
  if (!isRecord(node)) return;
  if (Array.isArray(node.c)) node.c.forEach(renameAssistPanel);
  if (node.t !== 'group') return;
  if (Array.isArray(node.tabs)) node.tabs = node.tabs.map((tab) => (tab === 'assist' ? 'assistant' : tab));
  if (node.a === 'assist') node.a = 'assistant';
}

function localStorageOrNull(): Storage | null {
  try {
    return globalThis.localStorage ?? null;
  } catch {
    return null;
  }
}
