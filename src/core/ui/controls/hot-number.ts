import { dragThreshold, onDrag } from '../drag';
import { buildElement } from '../element';
import { parseNumber } from '../number-text';
import { isComposing, stopTypingKeys } from '../text-keys';
import { type ControlRange, coerceToRange, moveInRange, stepInRange } from './control-range';
import { createControlValue } from './control-value';
import { onValueKeys } from './value-keys';
import './hot-number.css';

export interface HotNumberOptions extends ControlRange {
  value: number;
  format?(value: number): string;
  /** Returns the number and its unit separately. Replaces `format`. */
  parts?(value: number): readonly [number: string, unit: string];
  /** The initial text of the text field. Default: the shown text without its unit. */
  editText?(value: number): string;
  /** Returns NaN if the text is invalid. */
  parse?(text: string): number;
  /** Called while dragging. */
  onInput?(value: number): void;
  /** Called for final values: typed, set by a key, or at the end of a drag. */
  onChange?(value: number): void;
  label?: string;
  title?: string;
  /** The distance of a drag per step. Default: 2. */
  pixelsPerStep?: number;
  /** The value that a double-click restores. */
  defaultValue?: number;
}

export interface HotNumber extends HTMLButtonElement {
  /** Sets the value without a callback. */
  setValue(value: number): void;
  getValue(): number;
}

const unitAtEnd = /(?<=[\d\s])\s*(?:dB|%|Hz|ms|s)$/i;

/** A number that is changed by a horizontal drag, by typing or by keys. It takes less space than a slider. */
export function createHotNumber(options: HotNumberOptions): HotNumber {
  const { min, max, format = String, parts, parse = parseNumber, defaultValue } = options;
  /** Whether the current or last press has moved the value. */
  let dragged = false;

  // Changing the data of a text node, as automation does in every frame, invalidates no styles. Browsers that translate
  // the page would replace the nodes, hence `translate: 'no'`.
  const [numberText, unitText] = [new Text(), new Text()];
  const number = buildElement('span.number', numberText);
  const unit = buildElement('span.unit', unitText);
  const field = buildElement(
    'button.hot-number',
    {
      type: 'button',
      role: 'spinbutton',
      'aria-label': options.label,
      title: options.title,
      translate: 'no',
    },
    number,
    parts && unit,
  );

  const show = (value: number) => {
    const [text, unitName] = parts ? parts(value) : [format(value), ''];
    if (numberText.data !== text) numberText.data = text;
    if (unitText.data !== unitName) unitText.data = unitName;
    field.setAttribute('aria-valuetext', unitName ? `${text} ${unitName}` : text);
    if (Number.isFinite(value)) field.setAttribute('aria-valuenow', String(value));
    else field.removeAttribute('aria-valuenow');
  };
  const { getValue, setValue, input, commit } = createControlValue(options, show);
  const restoreDefault = () => commit(coerceToRange(options, defaultValue!));

  const edit = () => {
    const value = getValue();
    const shownText = parts ? parts(value).join(' ').trim() : format(value);
    const text = options.editText?.(value) ?? shownText.replace(unitAtEnd, '');
    openTextField(field, text, {
      // An unchanged text is ignored. It is rounded, and must not replace the exact value.
      accept: (typed) => typed.trim() && commit(coerceToRange(options, parse(typed))),
      onDoubleClick: defaultValue === undefined ? undefined : restoreDefault,
    });
  };

  onDrag(field, (press) => {
    dragged = false;
    if (field.disabled) return undefined;
    // If the style allows horizontal scrolling by touch, a tap opens the text field, and there is no drag.
    if (press.pointerType === 'touch' && getComputedStyle(field).touchAction !== 'pan-y') return undefined;
    const { pixelsPerStep = 2 } = options;
    const from = getValue();
    let x = press.clientX;
    let steps = 0;
    return {
      move(event) {
        if (!dragged && Math.abs(event.clientX - press.clientX) < dragThreshold(press)) return;
        dragged = true;
        const speed = event.shiftKey ? 10 : event.altKey || event.metaKey ? 0.1 : 1;
        steps += ((event.clientX - x) / pixelsPerStep) * speed;
        x = event.clientX;
        input(moveInRange(options, from, steps));
      },
      end: () => dragged && commit(getValue()),
      cancel: () => dragged && commit(getValue()),
      revert: () => dragged && commit(from),
    };
  });
  // Clicks by screen readers and the space bar have no press before them, and a `detail` of 0.
  field.addEventListener('click', ({ detail }) => {
    if (!dragged || detail === 0) edit();
  });
  field.addEventListener('keydown', (event) => {
    if (event.ctrlKey || event.metaKey || event.altKey) return;
    if (/^[\d.,-]$/.test(event.key)) {
      // The text field is focused before the character is inserted, which then replaces the selected text.
      edit();
    } else if (event.key === 'Enter' || event.key === 'F2') {
      edit();
      event.preventDefault();
    } else return;
    event.stopPropagation();
  });
  onValueKeys(field, {
    next({ key, shiftKey }) {
      switch (key) {
        case 'ArrowUp':
        case 'ArrowRight':
          return stepInRange(options, getValue(), shiftKey ? 10 : 1);
        case 'ArrowDown':
        case 'ArrowLeft':
          return stepInRange(options, getValue(), shiftKey ? -10 : -1);
        case 'PageUp':
          return stepInRange(options, getValue(), 10);
        case 'PageDown':
          return stepInRange(options, getValue(), -10);
        case 'Home':
          return min;
        case 'End':
          return max;
      }
    },
    getValue,
    input,
    commit,
  });

  if (Number.isFinite(min)) field.setAttribute('aria-valuemin', String(min));
  if (Number.isFinite(max)) field.setAttribute('aria-valuemax', String(max));
  return Object.assign(field, { setValue, getValue });
}

interface TextFieldActions {
  accept(text: string): void;
  onDoubleClick?(): void;
}

/** Replaces a button by a text field until the text is accepted or cancelled. */
function openTextField(field: HTMLElement, text: string, { accept, onDoubleClick }: TextFieldActions): void {
  if (!field.isConnected) return;
  const { width, height } = field.getBoundingClientRect();
  const input = buildElement('input.hot-edit', {
    type: 'text',
    value: text,
    autocomplete: 'off',
    'aria-label': field.getAttribute('aria-label'),
    style: { width: `${width}px`, height: `${height}px` },
  });
  let open = true;
  const close = (accepted: boolean, focus: boolean) => {
    if (!open) return;
    open = false;
    input.replaceWith(field);
    if (focus) field.focus({ preventScroll: true });
    if (accepted && input.value !== text) accept(input.value);
  };
  input.addEventListener('keydown', (event) => {
    stopTypingKeys(event);
    if (isComposing(event) || (event.key !== 'Enter' && event.key !== 'Escape')) return;
    event.preventDefault();
    close(event.key === 'Enter', true);
  });
  // If another control gets the focus, it keeps it, so that the Tab key continues from there.
  input.addEventListener('blur', ({ relatedTarget }) =>
    close(true, !(relatedTarget instanceof HTMLElement && relatedTarget.tabIndex >= 0)),
  );
  // The first click of a double-click has opened this field, so the second one hits it.
  input.addEventListener(
    'click',
    ({ detail }) => {
      if (detail < 2 || !onDoubleClick) return;
      close(false, true);
      onDoubleClick();
    },
    { once: true },
  );
  field.replaceWith(input);
  input.focus({ preventScroll: true });
  input.select();
}
