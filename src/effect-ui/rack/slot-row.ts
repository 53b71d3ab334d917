import { setPressed } from '../../core/shell/command-buttons';
import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import { createIcon } from '../../core/ui/icons';
import { isSlotOn, type RackSlot } from '../../effects/rack/rack';
import { getEffect } from '../../effects/registry';

export interface SlotRow {
  readonly el: HTMLLIElement;
  /** Switches the effect on or off. */
  readonly power: HTMLButtonElement;
  /** The main button of the slot, with the focus and the keys. */
  readonly name: HTMLButtonElement;
  /** Opens the menu of effects. */
  readonly choose: HTMLButtonElement;
  readonly grip: HTMLElement;
  /** `reachable`: whether the row is in the tab order. Only one is. */
  show(slot: RackSlot | null, reachable: boolean): void;
}

/** The name of the effect, even if it is not available. */
export function slotName({ effect }: RackSlot): string {
  return getEffect(effect)?.name ?? `${effect} (not available)`;
}

/** One slot of a rack. `number` counts from 1. */
export function createSlotRow(number: number): SlotRow {
  const text = buildElement('span.effect-name');
  const power = buildIconButton('power', '', { size: 14, tabIndex: -1 });
  const name = buildElement(
    'button.slot',
    { type: 'button', dataset: { enterOnly: '' } },
    buildElement('span.number', number),
    text,
  );
  const choose = buildIconButton('chevron-down', `Choose effect for slot ${number}`, {
    size: 14,
    title: 'Choose effect',
    tabIndex: -1,
    'aria-haspopup': 'menu',
  });
  const grip = buildElement(
    'span.grip',
    { title: 'Drag to reorder', 'aria-hidden': 'true' },
    createIcon('grip-vertical', 14),
  );
  const el = buildElement('li', power, name, choose, grip);

  return {
    el,
    power,
    name,
    choose,
    grip,
    show(slot, reachable) {
      const isOn = slot !== null && isSlotOn(slot);
      const effect = slot ? slotName(slot) : '';
      el.classList.toggle('empty', !slot);
      el.classList.toggle('bypassed', slot !== null && !isOn);
      el.classList.toggle('missing', slot !== null && !getEffect(slot.effect));
      power.disabled = !slot;
      power.ariaLabel = slot ? `${effect}: ${isOn ? 'on' : 'off'}` : `Slot ${number} power`;
      power.title = isOn ? 'Turn effect off' : 'Turn effect on';
      setPressed(power, isOn);
      name.tabIndex = reachable ? 0 : -1;
      text.textContent = effect;
      name.title = effect;
      name.ariaDescription = slot && !isOn ? 'Off' : null;
      name.ariaLabel = slot
        ? `Slot ${number}: ${effect}. Press Enter to edit, Alt+Up or Alt+Down to move, Delete to remove.`
        : `Slot ${number}: empty. Press Enter to choose an effect.`;
    },
  };
}
