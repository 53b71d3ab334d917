import { UserError } from '../core/command';
import type { NamedValues } from '../core/pref-defaults';
import type { Prefs } from '../core/prefs';
import type { EffectDefinition, EffectPreset } from '../effects/definition';
import type { EffectValues } from '../effects/params';
import { normalizeValues, valuesEqual } from '../effects/values';

/** An effect or a generator: anything with parameters and presets. */
export type Adjustable = Pick<EffectDefinition, 'id' | 'params' | 'presets'>;

export interface ListedPreset extends EffectPreset {
  /** Whether it was saved by the user, and can be deleted. */
  readonly user: boolean;
}

/** Returns the built-in presets, then those of the user. User presets with the name of a built-in one are hidden. */
export function listPresets(prefs: Prefs, definition: Adjustable): ListedPreset[] {
  const saved = userPresets(prefs, definition.id).filter(({ name }) => !isBuiltIn(definition, name));
  return [
    ...definition.presets.map((preset) => ({ ...preset, user: false })),
    ...saved.map((preset) => ({ ...preset, user: true })),
  ];
}

export function userPresets(prefs: Prefs, id: string): readonly NamedValues[] {
  const stored = prefs.get('fxPresets');
  return Object.hasOwn(stored, id) ? stored[id] : [];
}

/** Saves a user preset, and replaces one of the same name. Returns the trimmed name. */
export function saveUserPreset(
  prefs: Prefs,
  definition: Adjustable,
  typed: string,
  values: EffectValues,
): string {
  const name = typed.trim();
  if (!name) throw new UserError('Enter a preset name.');
  if (isBuiltIn(definition, name)) {
    throw new UserError(`"${name}" is a built-in preset. Choose another name.`);
  }
  const others = userPresets(prefs, definition.id).filter((preset) => preset.name !== name);
  const presets = [...others, { name, values: normalizeValues(definition, values) }];
  presets.sort((a, b) => a.name.localeCompare(b.name));
  prefs.set('fxPresets', { ...prefs.get('fxPresets'), [definition.id]: presets });
  return name;
}

export function deleteUserPreset(prefs: Prefs, id: string, name: string): void {
  const { [id]: _, ...others } = prefs.get('fxPresets');
  const left = userPresets(prefs, id).filter((preset) => preset.name !== name);
  prefs.set('fxPresets', left.length > 0 ? { ...others, [id]: left } : others);
}

/** Returns the preset with exactly these values. If there are several: the preferred one, or the first. */
export function findMatchingPreset(
  prefs: Prefs,
  definition: Adjustable,
  values: EffectValues,
  preferred = '',
): ListedPreset | undefined {
  const wanted = normalizeValues(definition, values);
  const matching = listPresets(prefs, definition).filter((preset) =>
    valuesEqual(normalizeValues(definition, preset.values), wanted),
  );
  return matching.find(({ name }) => name === preferred) ?? matching[0];
}

/** Returns the values that were applied last, or those of the first preset. */
export function lastValues(prefs: Prefs, definition: Adjustable): EffectValues {
  const stored = prefs.get('fxLast');
  const last = Object.hasOwn(stored, definition.id) ? stored[definition.id] : definition.presets[0]?.values;
  return normalizeValues(definition, last as EffectValues | undefined);
}

export function rememberValues(prefs: Prefs, definition: Adjustable, values: EffectValues): void {
  prefs.set('fxLast', { ...prefs.get('fxLast'), [definition.id]: normalizeValues(definition, values) });
}

function isBuiltIn({ presets }: Adjustable, name: string): boolean {
  return presets.some((preset) => preset.name === name);
}
