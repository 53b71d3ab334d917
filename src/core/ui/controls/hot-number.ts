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
  /** Shows number and unit apart, in place of `format`. */
  parts?(value: number): readonly [number: string, unit: string];
  /** What the text field begins with. By default the shown text without its unit. */
  editText?(value: number): string;
  /** NaN for what is no number. */
  parse?(text: string): number;
  /** Called while dragging. */
  onInput?(value: number): void;
  /** Called for a value that is to stay: typed, set by a key, or where a drag ended. */
  onChange?(value: number): void;
  label?: string;
  title?: string;
  /** How far a drag goes for a step. Default 2. */
  pixelsPerStep?: number;
  /** What a double-click brings back. */
  defaultValue?: number;
}

export interface HotNumber extends HTMLButtonElement {
  /** Shows another value and tells nobody. */
  setValue(value: number): void;
  getValue(): number;
}

const unitAtEnd = /(?<=[\d\s])\s*(?:dB|%|Hz|ms|s)$/i;

/**
 * A number to drag sideways, to type over, or to change by keys. It stands where a text field would, and
 * takes less room than a slider.
 */
export function createHotNumber(options: HotNumberOptions): HotNumber {
  const { min, max, format = String, parts, parse = parseNumber, defaultValue } = options;
  /** Whether the press that is going on, or ended last, moved the value. */
  let dragged = false;

  // Texts that change in place, as automation has them do with every frame, invalidate no style of the page. A browser
  // that translates the page would put others in their place, which no longer change.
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
      // Only what was typed counts: the text is rounded, and leaving it must not round the value.
      accept: (typed) => typed.trim() && commit(coerceToRange(options, parse(typed))),
      onDoubleClick: defaultValue === undefined ? undefined : restoreDefault,
    });
  };

  onDrag(field, (press) => {
    dragged = false;
    if (field.disabled) return undefined;
    // Where the style lets a finger scroll sideways, a tap types.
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
  // Screen readers and the space bar click without a press: their clicks count none.
  field.addEventListener('click', ({ detail }) => {
    if (!dragged || detail === 0) edit();
  });
  field.addEventListener('keydown', (event) => {
    if (event.ctrlKey || event.metaKey || event.altKey) return;
    if (/^[\d.,-]$/.test(event.key)) {
      // The field has the focus before the key is typed, so its text gives way to it.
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

/** Puts a text field in the place of a button until its text is accepted or given up. */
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
  // Another control that takes the focus keeps it, so that Tab goes on from here.
  input.addEventListener('blur', ({ relatedTarget }) =>
    close(true, !(relatedTarget instanceof HTMLElement && relatedTarget.tabIndex >= 0)),
  );
  // The first click of a double-click opened this field, so the second one lands here.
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
