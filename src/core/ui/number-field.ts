import { stepInRange } from './controls/control-range';
import { buildElement } from './element';
import { parseNumber, parseWholeNumber } from './number-text';

export interface NumberField extends HTMLInputElement {
  /** The number in the field, or NaN if it is invalid. */
  valueAsNumber: number;
}

/**
 * A number field with limits, a step and arrow keys, like `input type=number`. That one doesn't support a decimal
 * comma: "-2,5" becomes -25 in one browser and nothing in another. `parse` is for numbers with other notations, such as
 * seconds.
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
    // The numeric keyboards of phones have no minus sign.
    inputMode: Number(min) >= 0 ? (isWhole ? 'numeric' : 'decimal') : 'text',
    ...properties,
  });
  let lastValidText = field.value;
  const read = () => parseText(field.value);
  const write = (value: number) => {
    field.value = Number.isFinite(value) ? String(value) : '';
  };
  field.addEventListener('focus', () => {
    lastValidText = field.value;
  });
  // An invalid text is replaced by the last valid one. In dialogs, which ask for a correction, it stays, and other
  // listeners don't get the event.
  field.addEventListener(
    'change',
    (event) => {
      if (!isInvalidNumber(field)) lastValidText = field.value;
      else if (field.closest('.dialog')) event.stopImmediatePropagation();
      else field.value = lastValidText;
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

/** Whether a field contains a text that is no valid number. */
export function isInvalidNumber({ value, valueAsNumber }: HTMLInputElement): boolean {
  return value.trim() !== '' && Number.isNaN(valueAsNumber);
}

function rangeOf({ min, max, step }: HTMLInputElement) {
  const limit = (text: string) => (text === '' ? undefined : Number(text));
  return { min: limit(min), max: limit(max), step: Number(step) || 1 };
}
