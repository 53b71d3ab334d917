import type { DialogButton } from './dialog';
import { buildElement } from './element';

/** The end of every dialog that sets something. */
export const cancelAndOk: DialogButton[] = [
  { label: 'Cancel', value: null },
  { label: 'OK', value: true, primary: true },
];

let fieldCount = 0;

/** Labels and their controls in two columns. The first control in a row belongs to the label. */
export function buildFields(
  ...rows: readonly (readonly [label: string, ...controls: (Element | string)[]])[]
) {
  return buildElement(
    'div.fields',
    rows.flatMap(([label, ...controls]) => {
      const control = controls.find((entry) => entry instanceof Element)!;
      control.id ||= `field-${++fieldCount}`;
      const parts = controls.map((part) =>
        typeof part === 'string' ? buildElement('span.unit', part) : part,
      );
      return [
        buildElement('label', { for: control.id }, label),
        parts.length > 1 ? buildElement('div.field', ...parts) : parts[0],
      ];
    }),
  );
}

/** A choice list. Values that are no texts come back as their text. */
export function buildSelect<Value extends string | number>(
  choices: readonly (readonly [value: Value, label: string])[],
  selected?: Value,
): HTMLSelectElement {
  const select = buildElement(
    'select',
    choices.map(([value, label]) => buildElement('option', { value }, label)),
  );
  if (selected !== undefined && choices.some(([value]) => value === selected))
    select.value = String(selected);
  return select;
}

export function buildCheckBox(label: string, checked: boolean): { el: HTMLElement; box: HTMLInputElement } {
  const box = buildElement('input', { type: 'checkbox', checked });
  return { el: buildElement('label.check', box, label), box };
}

/** The field's number within its limits, or `fallback` when it holds none. */
export function readNumber({ valueAsNumber, min, max }: HTMLInputElement, fallback: number): number {
  if (!Number.isFinite(valueAsNumber)) return fallback;
  return Math.min(
    max === '' ? Infinity : Number(max),
    Math.max(min === '' ? -Infinity : Number(min), valueAsNumber),
  );
}
