import type { App } from '../../core/app';
import { buildButton } from '../../core/ui/button';
import { buildElement } from '../../core/ui/element';
import { buildCheckBox, buildSelect } from '../../core/ui/form';
import { isComposing, stopTypingKeys } from '../../core/ui/text-keys';

export type PropertyRow = readonly [label: string, value: string | HTMLElement];

/**
 * A text field that is committed by Enter or when it loses the focus, and reset by Escape. If `commit` changes nothing,
 * the field shows the old value again.
 */
export function textRow(app: App, label: string, value: string, commit: (text: string) => void): PropertyRow {
  const field = buildElement('input', {
    type: 'text',
    value,
    'aria-label': label,
    onkeydown(event: KeyboardEvent) {
      stopTypingKeys(event);
      if (isComposing(event) || (event.key !== 'Enter' && event.key !== 'Escape')) return;
      if (event.key === 'Escape') field.value = value;
      app.returnFocusToEditor();
    },
    onchange() {
      const before = app.active?.state;
      commit(field.value);
      if (app.active?.state === before) field.value = value;
    },
  });
  return [label, field];
}

export function choiceRow<Value extends string>(
  label: string,
  choices: readonly (readonly [value: Value, label: string])[],
  selected: Value,
  commit: (value: Value) => void,
  { disabled = false } = {},
): PropertyRow {
  const select = buildSelect(choices, selected);
  Object.assign(select, { ariaLabel: label, disabled, onchange: () => commit(select.value as Value) });
  return [label, select];
}

export function checkRow(
  label: string,
  text: string,
  checked: boolean,
  commit: (on: boolean) => void,
): PropertyRow {
  const { el, box } = buildCheckBox(text, checked);
  box.dataset.property = text;
  box.addEventListener('change', () => commit(box.checked));
  return [label, el];
}

export function buttonRow(text: string, run: () => unknown): PropertyRow {
  return ['', buildButton(text, run, { dataset: { property: text } })];
}
