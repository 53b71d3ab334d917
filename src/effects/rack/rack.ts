import type { EffectDefinition } from '../definition';
import type { EffectValues } from '../params';
import { getEffect, isRealtime } from '../registry';
import { normalizeValues } from '../values';

export const rackSlotCount = 16;

/** An effect in a rack, a track or a clip. */
export interface RackSlot {
  /** Identifies the running effect instance, which continues through all changes while the id stays the same. */
  readonly id: string;
  readonly effect: string;
  readonly values: EffectValues;
  /** Absent: on. */
  readonly enabled?: boolean;
}

/** Slots in processing order. Null: empty. */
export type RackSlots = readonly (RackSlot | null)[];

export interface RackLevels {
  /** Gain before the first slot, in dB. */
  readonly input: number;
  /** Gain after the mix, in dB. */
  readonly output: number;
  /** The dry/wet mix, 0 to 1. */
  readonly mix: number;
}

/** The effects that an audio file is played through until they are applied. */
export interface EffectsRack extends RackLevels {
  /** Always `rackSlotCount` slots. */
  readonly slots: RackSlots;
  readonly power: boolean;
  /** The range that applying the rack changes. */
  readonly process: 'selection' | 'file';
}

export function createRack(): EffectsRack {
  return { slots: padRackSlots([]), power: true, input: 0, output: 0, mix: 1, process: 'selection' };
}

let created = 0;

export function createRackSlot(effect: string, values: EffectValues = {}, enabled = true): RackSlot {
  const id = `s${Date.now().toString(36)}${++created}`;
  const definition = getEffect(effect);
  return { id, effect, values: definition ? normalizeValues(definition, values) : { ...values }, enabled };
}

export function isSlotOn({ enabled = true }: RackSlot): boolean {
  return enabled;
}

export interface ActiveSlot {
  readonly slot: RackSlot;
  readonly definition: EffectDefinition;
}

/** The slots with effects that can run in real time, and their definitions. */
export function playableSlots(slots: RackSlots): ActiveSlot[] {
  return slots.flatMap((slot) => {
    const definition = slot && getEffect(slot.effect);
    return definition && isRealtime(definition) ? [{ slot, definition }] : [];
  });
}

export function activeRackSlots({ slots }: Pick<EffectsRack, 'slots'>): ActiveSlot[] {
  return playableSlots(slots).filter(({ slot }) => isSlotOn(slot));
}

/** Whether the rack is on and has an enabled effect that can run. */
export function rackIsActive(rack: EffectsRack | undefined): rack is EffectsRack {
  return Boolean(rack?.power) && activeRackSlots(rack!).length > 0;
}

/** Truncates or pads the slots to `count`. */
export function padRackSlots(slots: RackSlots, count = rackSlotCount): RackSlots {
  return Array.from({ length: count }, (_, index) => slots[index] ?? null);
}

export function setRackSlot(slots: RackSlots, index: number, slot: RackSlot | null): RackSlots {
  return slots.with(index, slot);
}

export function toggleRackSlot(slots: RackSlots, index: number): RackSlots {
  const slot = slots[index];
  return slot ? slots.with(index, { ...slot, enabled: !isSlotOn(slot) }) : slots;
}

/** Moves a slot to another position. */
export function moveRackSlot(slots: RackSlots, from: number, to: number): RackSlots {
  const isInside = (index: number) => index >= 0 && index < slots.length;
  if (from === to || !isInside(from) || !isInside(to)) return slots;
  return slots.toSpliced(from, 1).toSpliced(to, 0, slots[from]);
}
