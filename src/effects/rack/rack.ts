import type { EffectDefinition } from '../definition';
import type { EffectValues } from '../params';
import { getEffect, isRealtime } from '../registry';
import { normalizeValues } from '../values';

export const rackSlotCount = 16;

/** An effect in a rack. Tracks and clips of sessions keep theirs in the same records. */
export interface RackSlot {
  /** Names the running effect: it plays on through every change for as long as the slot keeps its id. */
  readonly id: string;
  readonly effect: string;
  readonly values: EffectValues;
  /** Absent: on. */
  readonly enabled?: boolean;
}

/** Slots in the order in which the sound passes them. Null is an empty one. */
export type RackSlots = readonly (RackSlot | null)[];

export interface RackLevels {
  /** Gain before the first slot, in dB. */
  readonly input: number;
  /** Gain behind the mix, in dB. */
  readonly output: number;
  /** Share of the processed sound, 0 to 1. */
  readonly mix: number;
}

/** The chain of effects that an audio file is heard through until it is applied. */
export interface EffectsRack extends RackLevels {
  /** `rackSlotCount` of them. */
  readonly slots: RackSlots;
  readonly power: boolean;
  /** What applying the rack changes. */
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

/** The slots that can play, in their order, with what they play. */
export function playableSlots(slots: RackSlots): ActiveSlot[] {
  return slots.flatMap((slot) => {
    const definition = slot && getEffect(slot.effect);
    return definition && isRealtime(definition) ? [{ slot, definition }] : [];
  });
}

export function activeRackSlots({ slots }: Pick<EffectsRack, 'slots'>): ActiveSlot[] {
  return playableSlots(slots).filter(({ slot }) => isSlotOn(slot));
}

/** Whether the rack is on and holds an effect that can run. */
export function rackIsActive(rack: EffectsRack | undefined): rack is EffectsRack {
  return Boolean(rack?.power) && activeRackSlots(rack!).length > 0;
}

/** The first `count` slots, with empty ones in place of those that are missing. */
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

/** Takes a slot out and puts it in at another place. */
export function moveRackSlot(slots: RackSlots, from: number, to: number): RackSlots {
  const isInside = (index: number) => index >= 0 && index < slots.length;
  if (from === to || !isInside(from) || !isInside(to)) return slots;
  return slots.toSpliced(from, 1).toSpliced(to, 0, slots[from]);
}
