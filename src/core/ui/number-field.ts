import { stepInRange } from './controls/control-range';
import { buildElement } from './element';
import { parseNumber, parseWholeNumber } from './number-text';

export interface NumberField extends HTMLInputElement {
  /** What stands in the field, NaN where that is no number. */
  valueAsNumber: number;
}

/**
 * A field for a number, with the limits, the step and the arrow keys of the browsers' own. Those have no use for a comma:
 * "-2,5" becomes -25 in one of them and nothing in another. `parse` is for numbers that are also written in another way,
 * such as seconds.
 */
export function buildNumberField(
  properties: Record<string, unknown>,
  parse?: (text: string) => number,
): NumberField {
  const { min, step = 1 } = properties;
  const isWhole = Number.isInteger(Number(step));
  const parseText = parse ?? (isWhole ? parseWholeNumber : parseNumber);
  const field = buildElement('input.number-field', {
    type: 'text',
    autocomplete: 'off',
    // The small keyboards of phones have no minus sign.
    inputMode: Number(min) >= 0 ? (isWhole ? 'numeric' : 'decimal') : 'text',
    ...properties,
  });
  let readable = field.value;
  const read = () => parseText(field.value);
  const write = (value: number) => {
    field.value = Number.isFinite(value) ? String(value) : '';
  };
  field.addEventListener('focus', () => {
    readable = field.value;
  });
  // Nobody else hears of what is no number. It gives way to the one that it was typed over, but for dialogs, which ask again.
  field.addEventListener(
    'change',
    (event) => {
      if (!isInvalidNumber(field)) readable = field.value;
      else if (field.closest('.dialog')) event.stopImmediatePropagation();
      else field.value = readable;
    },
    { capture: true },
  );
  field.addEventListener('keydown', (event) => {
    const steps = { ArrowUp: 1, ArrowDown: -1 }[event.key];
    if (!steps || event.ctrlKey || event.metaKey || event.altKey || field.readOnly) return;
    event.preventDefault();
    write(stepInRange(rangeOf(field), read() || 0, steps));
    for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true }));
  });
  return Object.defineProperty(field, 'valueAsNumber', { get: read, set: write }) as NumberField;
}

/** Whether something stands in the field that is no number. */
export function isInvalidNumber({ value, valueAsNumber }: HTMLInputElement): boolean {
  return value.trim() !== '' && Number.isNaN(valueAsNumber);
}

function rangeOf({ min, max, step }: HTMLInputElement) {
  const limit = (text: string) => (text === '' ? undefined : Number(text));
  return { min: limit(min), max: limit(max), step: Number(step) || 1 };
}
