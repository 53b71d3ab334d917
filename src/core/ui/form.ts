import type { DialogButton } from './dialog';
import { buildElement } from './element';
import { buildNumberField } from './number-field';
import './form.css';

/** The buttons of dialogs for settings. */
export const cancelAndOk: DialogButton[] = [
  { label: 'Cancel', value: null },
  { label: 'OK', value: true, primary: true },
];

let fieldCount = 0;

/** Builds labels and their controls in two columns. A label belongs to the first control of its row. */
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

/** Builds a select element. Its value is always a string. */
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

/** Returns the number in a field, clamped to its limits, or `fallback` if it is invalid. */
export function readNumber({ valueAsNumber, min, max }: HTMLInputElement, fallback: number): number {
  if (!Number.isFinite(valueAsNumber)) return fallback;
  return Math.min(
    max === '' ? Infinity : Number(max),
    Math.max(min === '' ? -Infinity : Number(min), valueAsNumber),
  );
}

/**
 * Returns the controls that the user has changed since this call. In a dialog for several items, whose values may
 * differ, only these are applied.
 */
export function trackTouched(...controls: HTMLElement[]): ReadonlySet<HTMLElement> {
  const touched = new Set<HTMLElement>();
  for (const control of controls) control.addEventListener('input', () => touched.add(control));
  return touched;
}

/** A group of controls with a heading. */
export function buildGroup(heading: string, ...content: (Element | false)[]): HTMLFieldSetElement {
  return buildElement('fieldset', buildElement('legend', heading), ...content);
}

/** A collapsed section for rarely used controls. */
export function buildAdvanced(...content: Element[]): HTMLDetailsElement {
  return buildElement('details', buildElement('summary', 'Advanced'), ...content);
}

/** A slider and a number field for the same whole number from 0 up. */
export class SliderField {
  readonly range: HTMLInputElement;
  readonly number: HTMLInputElement;
  readonly #fallback: number;

  constructor(label: string, value: number, max: number, fallback: number) {
    const limits = { min: 0, max, step: 1, value, 'aria-label': label };
    this.range = buildElement('input', { type: 'range', ...limits });
    this.number = buildNumberField({ ...limits });
    this.#fallback = fallback;
    this.range.addEventListener('input', () => {
      this.number.value = this.range.value;
    });
    this.number.addEventListener('change', () => {
      this.value = this.value;
    });
  }

  get value(): number {
    return readNumber(this.number, this.#fallback);
  }

  set value(value: number) {
    this.number.value = this.range.value = String(value);
  }

  set disabled(disabled: boolean) {
    this.number.disabled = this.range.disabled = disabled;
  }
}
