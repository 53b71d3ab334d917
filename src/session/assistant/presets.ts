import { UserError } from '../../core/command';
import { isRecord } from '../../core/setting-validators';
import { defaultAssistantSettings, mergeAssistantSettings } from './defaults';
import { normalizeAssistantSettings } from './read';
import type { AssistantItem, AudioType, SoundAssistantSettings } from './settings';

export interface AssistantPreset {
  readonly name: string;
  readonly type: AudioType;
  readonly settings: SoundAssistantSettings;
  /** Whether it was saved by the user. */
  readonly user: boolean;
}

/** The stored format: presets by type, sorted by name. */
export type UserPresets = Readonly<
  Record<string, readonly { readonly name: string; readonly settings: SoundAssistantSettings }[]>
>;

type Patch<Value> = {
  [Name in keyof Value]?: NonNullable<Value[Name]> extends object
    ? Patch<NonNullable<Value[Name]>>
    : Value[Name];
};

const builtIn: readonly [name: string, type: AudioType, patch: Patch<SoundAssistantSettings>][] = [
  ['Balanced Dialogue', 'dialogue', { loudness: { on: true, target: -23 }, clarity: { on: true } }],
  [
    'Podcast Host',
    'dialogue',
    {
      loudness: { on: true, target: -16 },
      repair: enabledItems({ noise: { amount: 3 }, rumble: { amount: 5 } }),
      clarity: enabledItems({ dynamics: { amount: 6 }, eq: { on: true, preset: 'podcast', amount: 6 } }),
    },
  ],
  [
    'Noisy Location Interview',
    'dialogue',
    {
      loudness: { on: true, target: -23 },
      repair: enabledItems({
        noise: { amount: 7 },
        rumble: { amount: 6 },
        ess: { on: true, amount: 3 },
        reverb: { on: true, amount: 4 },
      }),
      clarity: enabledItems({ dynamics: { amount: 5 } }),
    },
  ],
  [
    'Phone Call',
    'dialogue',
    { clarity: enabledItems({ dynamics: { amount: 7 }, eq: { on: true, preset: 'telephone', amount: 8 } }) },
  ],
  [
    'Vintage Radio Announcer',
    'dialogue',
    { clarity: enabledItems({ dynamics: { amount: 8 }, eq: { on: true, preset: 'radio', amount: 8 } }) },
  ],
  ['Voice in a Hall', 'dialogue', { creative: enabledItems({ reverb: { preset: 'hall', amount: 5 } }) }],
  ['Mains Hum Cleanup (50 Hz)', 'dialogue', { repair: humCleanup(50) }],
  ['Mains Hum Cleanup (60 Hz)', 'dialogue', { repair: humCleanup(60) }],
  [
    'Music Bed Under Voice',
    'music',
    { loudness: { on: true, target: -26 }, ducking: { on: true, reduce: -15, fade: 800 } },
  ],
  ['Music Feature', 'music', { loudness: { on: true, target: -16 } }],
  ['Gentle Ducking', 'music', { ducking: { on: true, sensitivity: 4, reduce: -9, fade: 1500 } }],
  ['Hard Ducking', 'music', { ducking: { on: true, sensitivity: 8, reduce: -24, fade: 300 } }],
  ['Balanced Effect', 'sfx', { loudness: { on: true, target: -21 } }],
  [
    'Distant Effect',
    'sfx',
    {
      loudness: { on: true, target: -26 },
      creative: enabledItems({ reverb: { preset: 'hall', amount: 6 } }),
    },
  ],
  ['Effect From the Left', 'sfx', { pan: { on: true, value: -60 } }],
  ['Effect From the Right', 'sfx', { pan: { on: true, value: 60 } }],
  ['Room Tone', 'ambience', { loudness: { on: true, target: -32 } }],
  [
    'Wide Outdoor Bed',
    'ambience',
    {
      loudness: { on: true, target: -28 },
      creative: enabledItems({ reverb: { on: false }, width: { on: true, amount: 180 } }),
    },
  ],
  [
    'Ambience Under Voice',
    'ambience',
    { loudness: { on: true, target: -30 }, ducking: { on: true, reduce: -10, fade: 1200 } },
  ],
];

export const assistantPresets: readonly AssistantPreset[] = builtIn.map(([name, type, patch]) => ({
  name,
  type,
  settings: mergeAssistantSettings(defaultAssistantSettings(type), patch) as SoundAssistantSettings,
  user: false,
}));

/** The presets of a type: built-in ones first, then those of the user. */
export function listAssistantPresets(type: AudioType, stored: unknown): AssistantPreset[] {
  const builtIn = assistantPresets.filter((preset) => preset.type === type);
  const taken = new Set(builtIn.map(({ name }) => name));
  const saved = userPresetsOf(stored, type).filter(({ name }) => name && !taken.has(name));
  return [...builtIn, ...saved.map((preset) => ({ ...preset, type, user: true }))];
}

/** Applies a preset. The measured loudness and the reference to the original audio are kept. */
export function applyAssistantPreset(
  current: SoundAssistantSettings | null,
  { name, type, settings }: AssistantPreset,
): SoundAssistantSettings {
  const next = normalizeAssistantSettings({ ...settings, type, preset: name })!;
  if (current?.type !== type) return next;
  const { loudness, duration } = next;
  const { target, measured, makeUp } = current.loudness;
  return {
    ...next,
    loudness: { ...loudness, measured, makeUp: loudness.target === target ? makeUp : 0 },
    ...(duration && { duration: { ...duration, orig: current.duration?.orig ?? null } }),
  };
}

/** The settings to store in a preset, without values that belong to a single clip. */
export function presetSettingsOf(settings: SoundAssistantSettings): SoundAssistantSettings {
  const { loudness, duration } = settings;
  return {
    ...settings,
    loudness: { ...loudness, measured: null, makeUp: 0 },
    ...(duration && { duration: { ...duration, orig: null } }),
  };
}

/** Adds a preset to those of the user, or replaces the one with the same name. */
export function saveAssistantPreset(
  stored: unknown,
  given: string,
  settings: SoundAssistantSettings,
): UserPresets {
  const name = given.trim();
  const { type } = settings;
  if (!name) throw new UserError('Enter a preset name.');
  if (assistantPresets.some((preset) => preset.type === type && preset.name === name)) {
    throw new UserError(`"${name}" is a built-in preset. Choose another name.`);
  }
  const others = userPresetsOf(stored, type).filter((preset) => preset.name !== name);
  const list = [...others, { name, settings: presetSettingsOf({ ...settings, preset: name }) }];
  return { ...allPresets(stored), [type]: list.sort((a, b) => a.name.localeCompare(b.name)) };
}

export function removeAssistantPreset(stored: unknown, type: AudioType, name: string): UserPresets {
  const { [type]: _, ...others } = allPresets(stored);
  const list = userPresetsOf(stored, type).filter((preset) => preset.name !== name);
  return list.length > 0 ? { ...others, [type]: list } : others;
}

function allPresets(stored: unknown): UserPresets {
  return isRecord(stored) ? (stored as UserPresets) : {};
}

/** Validates the stored presets, which may come from a settings file. */
function userPresetsOf(stored: unknown, type: AudioType): UserPresets[string][number][] {
  const list: unknown = Object.hasOwn(allPresets(stored), type) && allPresets(stored)[type];
  if (!Array.isArray(list)) return [];
  return list.flatMap((entry: unknown) => {
    if (!isRecord(entry) || typeof entry.name !== 'string' || !isRecord(entry.settings)) return [];
    const settings = normalizeAssistantSettings({ ...entry.settings, type });
    return settings ? [{ name: entry.name, settings }] : [];
  });
}

function enabledItems(items: Record<string, Partial<AssistantItem>>) {
  return { on: true, items: items as Record<string, AssistantItem> };
}

function humCleanup(freq: 50 | 60) {
  return enabledItems({ noise: { on: false }, rumble: { amount: 3 }, hum: { on: true, freq, amount: 6 } });
}
