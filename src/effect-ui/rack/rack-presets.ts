import { UserError } from '../../core/command';
import type { Prefs } from '../../core/prefs';
import { isRecord, type Validator } from '../../core/setting-validators';
import type { EffectValues } from '../../effects/params';
import {
  createRack,
  createRackSlot,
  type EffectsRack,
  isSlotOn,
  padRackSlots,
  type RackLevels,
  type RackSlot,
} from '../../effects/rack/rack';

/** The stored part of a rack: its effects and levels. */
export interface PresetRack extends RackLevels {
  readonly slots: readonly (Required<Omit<RackSlot, 'id'>> | null)[];
}

export interface RackPreset {
  readonly name: string;
  readonly rack: PresetRack;
}

/** The name of the empty rack, which is always listed. */
export const defaultRackPreset = '(Default)';

/** The user's presets by name. */
export function listRackPresets(prefs: Prefs): RackPreset[] {
  return prefs
    .get('rackPresets')
    .map(readRackPreset)
    .filter((preset) => preset !== undefined);
}

export function rackToPreset({ slots, input, output, mix }: EffectsRack): PresetRack {
  const storedSlots = slots.map(
    (slot) => slot && { effect: slot.effect, values: slot.values, enabled: isSlotOn(slot) },
  );
  return { slots: storedSlots, input, output, mix };
}

/** Returns a rack with the preset's effects and levels, and the other properties of `base`. */
export function presetToRack({ slots, input, output, mix }: PresetRack, base = createRack()): EffectsRack {
  const newSlots = slots.map((slot) => slot && createRackSlot(slot.effect, slot.values, slot.enabled));
  return { ...base, slots: padRackSlots(newSlots), input, output, mix };
}

/** Whether a rack has the effects and levels of a preset. */
export function matchesPreset(rack: EffectsRack, preset: PresetRack): boolean {
  return JSON.stringify(rackToPreset(rack)) === JSON.stringify(preset);
}

/** Saves a preset, and replaces one of the same name. Returns the trimmed name. */
export function saveRackPreset(prefs: Prefs, typed: string, rack: EffectsRack): string {
  const name = typed.trim();
  if (!name) throw new UserError('Enter a preset name.');
  if (name === defaultRackPreset) throw new UserError('Choose another name.');
  const others = listRackPresets(prefs).filter((preset) => preset.name !== name);
  const presets = [...others, { name, rack: rackToPreset(rack) }];
  prefs.set(
    'rackPresets',
    presets.sort((a, b) => a.name.localeCompare(b.name)),
  );
  return name;
}

export function deleteRackPreset(prefs: Prefs, name: string): void {
  prefs.set(
    'rackPresets',
    listRackPresets(prefs).filter((preset) => preset.name !== name),
  );
}

/**
 * Validates a stored preset. Missing values of older versions get defaults, so that it can be compared with current
 * racks.
 */
const readRackPreset: Validator<RackPreset> = (stored) => {
  if (!isRecord(stored) || typeof stored.name !== 'string' || !isRecord(stored.rack)) return undefined;
  const { slots, input, output, mix } = stored.rack;
  if (!Array.isArray(slots)) return undefined;
  const levels = { input: numberOr(0, input), output: numberOr(0, output), mix: numberOr(1, mix) };
  const rack = presetToRack({ slots: slots.map(readSlot), ...levels });
  return { name: stored.name, rack: rackToPreset(rack) };
};

function readSlot(stored: unknown): PresetRack['slots'][number] {
  if (!isRecord(stored) || typeof stored.effect !== 'string') return null;
  const { effect, values, enabled } = stored;
  return { effect, values: isRecord(values) ? (values as EffectValues) : {}, enabled: enabled !== false };
}

function numberOr(fallback: number, value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) ? value : fallback;
}
