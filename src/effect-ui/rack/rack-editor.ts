import type { App } from '../../core/app';
import { clamp } from '../../core/numbers';
import { buildElement } from '../../core/ui/element';
import type { MenuItem } from '../../core/ui/menu-items';
import { announce } from '../../core/ui/toast';
import type { EffectDefinition } from '../../effects/definition';
import {
  createRackSlot,
  isSlotOn,
  moveRackSlot,
  padRackSlots,
  type RackSlot,
  type RackSlots,
  rackSlotCount,
  setRackSlot,
  toggleRackSlot,
} from '../../effects/rack/rack';
import { getEffect, isRealtime } from '../../effects/registry';
import { effectChooserGroups } from '../effect-groups';
import './rack-editor.css';
import { dragSlots } from './slot-drag';
import { createSlotRow, slotName } from './slot-row';

export interface RackEditorOptions {
  readonly app: App;
  /** Called each time, since the slots may be changed elsewhere. */
  getSlots(): RackSlots;
  /** Receives the whole list after every change, including empty slots. */
  setSlots(slots: RackSlots): void;
  readonly label?: string;
  readonly slotCount?: number;
  /** The id of the track or clip that owns the slots, if any. */
  owner?(): string | undefined;
  /** Replaces the effect's dialog. */
  onEdit?(index: number, slot: RackSlot): void;
  /** Whether to dim the slots. They can still be edited. */
  disabled?(): boolean;
  /** Filters the realtime effects to choose from. Default: all. */
  offers?(definition: EffectDefinition): boolean;
  /** Called for each press on a control of an effect's dialog, before it takes effect. */
  onPress?(): void;
}

export interface RackEditor {
  readonly el: HTMLElement;
  /** Updates the slots. */
  render(): void;
  focus(): void;
  /** Opens the menu of effects for a slot. */
  chooser(index: number, anchor?: HTMLElement): void;
  edit(index: number): Promise<void>;
}

/** A list of slots in which effects are chosen, edited, switched, moved and removed. */
export function createRackEditor({
  app,
  getSlots,
  setSlots,
  label = 'Effects Rack',
  slotCount = rackSlotCount,
  owner = () => undefined,
  onEdit,
  disabled = () => false,
  offers = () => true,
  onPress,
}: RackEditorOptions): RackEditor {
  /** The row in the tab order. */
  let current = 0;
  const rows = Array.from({ length: slotCount }, (_, index) => createSlotRow(index + 1));
  const el = buildElement(
    'ol.rack-slots',
    { 'aria-label': label, dataset: { ownKeys: '' } },
    rows.map((row) => row.el),
  );
  const list = () => padRackSlots(getSlots(), slotCount);

  function render(): void {
    const slots = list();
    el.classList.toggle('off', disabled());
    for (const [index, row] of rows.entries()) row.show(slots[index], index === current);
  }

  function change(slots: RackSlots, message: string): void {
    setSlots(slots);
    render();
    announce(message);
  }

  function focusRow(index: number): void {
    rows[clamp(index, 0, slotCount - 1)].name.focus();
  }

  /** The current index of a slot. It may change, since clips have no empty slots between effects. */
  function indexOf({ id }: RackSlot): number {
    return list().findIndex((slot) => slot?.id === id);
  }

  function toggle(index: number): void {
    const slot = list()[index];
    if (slot) change(toggleRackSlot(list(), index), `${slotName(slot)} ${isSlotOn(slot) ? 'off' : 'on'}`);
  }

  function clear(index: number): void {
    if (list()[index]) change(setRackSlot(list(), index, null), `Slot ${index + 1} cleared`);
  }

  function move(from: number, to: number): void {
    const slots = list();
    const moved = moveRackSlot(slots, from, to);
    if (moved === slots) return;
    setSlots(moved);
    render();
    const slot = slots[from];
    const place = slot ? indexOf(slot) : to;
    announce(`Moved to slot ${place + 1}`);
    focusRow(place);
  }

  function choose(index: number, { id, name }: EffectDefinition): void {
    const before = list()[index];
    const isSameEffect = before?.effect === id;
    const slot = createRackSlot(id, isSameEffect ? before.values : {});
    setSlots(setRackSlot(list(), index, slot));
    render();
    const place = indexOf(slot);
    announce(`${name} added to slot ${place + 1}`);
    focusRow(place);
    if (app.prefs.get('fxOpenOnAdd') && !isSameEffect) void edit(place);
  }

  async function edit(index: number): Promise<void> {
    const slot = list()[index];
    const definition = slot && getEffect(slot.effect);
    if (!definition) return chooser(index);
    if (onEdit) return onEdit(index, slot);
    /** Does nothing if the slot now has another effect. */
    const write = (patch: Partial<RackSlot>) => {
      const latest = list()[index];
      if (latest?.id === slot.id) setSlots(setRackSlot(list(), index, { ...latest, ...patch }));
    };
    const { openEffectDialog } = await import('../dialog/effect-dialog');
    const ownerId = owner();
    await openEffectDialog(app, definition, {
      mode: 'edit',
      title: `Effect - ${definition.name} (Slot ${index + 1})`,
      values: slot.values,
      slotId: ownerId ? `${ownerId}:${slot.id}` : slot.id,
      enabled: isSlotOn(slot),
      onPress,
      onChange: (values) => write({ values }),
      onPower(enabled) {
        write({ enabled });
        render();
      },
    });
    render();
  }

  function chooser(index: number, anchor: HTMLElement = rows[index].name): void {
    const { left, bottom } = anchor.getBoundingClientRect();
    app.openMenu(menuFor(index), {
      x: left,
      y: bottom + 2,
      anchor,
      label: `Slot ${index + 1} effect`,
    });
  }

  function menuFor(index: number): MenuItem[] {
    const slot = list()[index];
    const canChoose = (definition: EffectDefinition) => isRealtime(definition) && offers(definition);
    const groups = effectChooserGroups(app, canChoose).map(
      ({ label, effects }): MenuItem => ({
        type: 'sub',
        label,
        items: effects.map((effect) => ({
          type: 'cmd',
          label: effect.name,
          checked: effect.id === slot?.effect,
          run: () => choose(index, effect),
        })),
      }),
    );
    if (!slot) return groups;
    const known = getEffect(slot.effect) !== null;
    return [
      ...groups,
      { type: 'sep' },
      { type: 'cmd', label: 'Edit Effect...', enabled: known, run: () => edit(index) },
      { type: 'cmd', label: isSlotOn(slot) ? 'Turn Off' : 'Turn On', run: () => toggle(index) },
      { type: 'cmd', label: 'Remove Effect', run: () => clear(index) },
    ];
  }

  for (const [index, { el, power, name, choose }] of rows.entries()) {
    power.addEventListener('click', () => toggle(index));
    choose.addEventListener('click', () => chooser(index, choose));
    name.addEventListener('click', () => void edit(index));
    name.addEventListener('focus', () => {
      current = index;
      render();
    });
    name.addEventListener('keydown', (event) => {
      const step = ({ ArrowUp: -1, ArrowDown: 1 } as const)[event.key];
      if (event.ctrlKey || event.metaKey) return;
      if (step && event.altKey) move(index, index + step);
      else if (step) focusRow(index + step);
      else if (event.key === 'Delete' || event.key === 'Backspace') clear(index);
      else return;
      event.preventDefault();
      event.stopPropagation();
    });
    // The menu key and Shift+F10 also send this event.
    el.addEventListener('contextmenu', (event) => {
      event.preventDefault();
      chooser(index);
    });
  }
  dragSlots(rows, move);
  render();
  return { el, render, focus: () => focusRow(current), chooser, edit };
}
