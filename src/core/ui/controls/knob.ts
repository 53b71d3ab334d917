import { dragThreshold, onDrag } from '../drag';
import { buildElement } from '../element';
import { buildSvg } from '../svg';
import { type ControlRange, coerceToRange, moveInRange, normalizedValue, stepInRange } from './control-range';
import { createControlValue } from './control-value';
import { onValueKeys } from './value-keys';
import './knob.css';

export interface KnobOptions extends ControlRange {
  value: number;
  /** The value that a double-click restores. Default: the initial value. */
  defaultValue?: number;
  format?(value: number): string;
  /** Called while dragging. */
  onInput?(value: number): void;
  /** Called for final values. */
  onChange?(value: number): void;
  label?: string;
  /** Whether the arc begins at 0, and not at the minimum. */
  bipolar?: boolean;
  /** In pixels. Default 22. */
  size?: number;
}

export interface Knob extends HTMLButtonElement {
  /** Sets the value without a callback. */
  setValue(value: number): void;
  getValue(): number;
}

/** The distance of a drag over the whole range, in pixels. */
const dragPixels = 150;

/** A knob turns from -135 to 135 degrees from the top. */
const maxAngle = 135;
const center = 12;
const radius = 9;

/** Creates a knob, by default from 0 to 1. Dragging up or to the right increases the value. */
export function createKnob(options: KnobOptions): Knob {
  const range = { ...options, min: options.min ?? 0, max: options.max ?? 1, step: options.step ?? 0.01 };
  const { min, max, step, scale, label = '', format = String, defaultValue = options.value } = range;
  const { bipolar, size = 22 } = range;

  const arc = buildSvg('path', { class: 'arc' });
  const pointer = buildSvg('line', { class: 'pointer' });
  const ring = buildSvg('circle', { class: 'ring', cx: center, cy: center, r: radius });
  const place = { viewBox: '0 0 24 24', width: size, height: size, 'aria-hidden': true };
  const drawing = buildSvg('svg', place, ring, arc, pointer);
  const knob = buildElement(
    'button.knob',
    { type: 'button', role: 'slider', 'aria-label': label, 'aria-valuemin': min, 'aria-valuemax': max },
    drawing,
  );

  const angleOf = (at: number) => (2 * normalizedValue(range, at) - 1) * maxAngle;
  const show = (value: number) => {
    const angle = angleOf(value);
    arc.setAttribute('d', arcPath(bipolar ? angleOf(0) : -maxAngle, angle));
    const [x1, y1] = pointAt(angle, 2.5);
    const [x2, y2] = pointAt(angle, 7);
    for (const [name, position] of Object.entries({ x1, y1, x2, y2 })) pointer.setAttribute(name, position);
    const text = format(value);
    knob.title = `${label}: ${text}`;
    knob.setAttribute('aria-valuenow', String(value));
    knob.setAttribute('aria-valuetext', text);
  };
  const { getValue, setValue, input, commit } = createControlValue(range, show);
  const restoreDefault = () => commit(coerceToRange(range, defaultValue));

  onDrag(knob, (press) => {
    if (knob.disabled) return undefined;
    const from = getValue();
    const stepsPerPixel = (scale ? 1 : max - min) / step / dragPixels;
    let { clientX: x, clientY: y } = press;
    let steps = 0;
    // If the style allows horizontal scrolling by touch, only a vertical movement starts the drag.
    const scrolls = press.pointerType === 'touch' && getComputedStyle(knob).touchAction === 'pan-x';
    let isTurning = !scrolls;
    return {
      move(event) {
        isTurning ||= Math.abs(event.clientY - press.clientY) >= dragThreshold(press);
        if (!isTurning) return;
        steps += (event.clientX - x - (event.clientY - y)) * stepsPerPixel * (event.shiftKey ? 0.2 : 1);
        x = event.clientX;
        y = event.clientY;
        input(moveInRange(range, from, steps));
      },
      end: () => isTurning && commit(getValue()),
      cancel: () => isTurning && commit(getValue()),
      revert: () => isTurning && commit(from),
    };
  });
  knob.addEventListener('dblclick', restoreDefault);
  onValueKeys(knob, {
    next({ key, shiftKey }) {
      const steps = shiftKey ? 10 : 1;
      if (key === 'ArrowUp' || key === 'ArrowRight') return stepInRange(range, getValue(), steps);
      if (key === 'ArrowDown' || key === 'ArrowLeft') return stepInRange(range, getValue(), -steps);
      if (key === 'Home') return min;
      if (key === 'End') return max;
      if (key === 'Delete' || key === 'Backspace') return coerceToRange(range, defaultValue);
    },
    getValue,
    input,
    commit,
  });

  return Object.assign(knob, { setValue, getValue });
}

function arcPath(from: number, to: number): string {
  const [start, end] = from < to ? [from, to] : [to, from];
  if (end - start < 0.5) return '';
  const far = end - start > 180 ? 1 : 0;
  return `M ${pointAt(start, radius).join(' ')} A ${radius} ${radius} 0 ${far} 1 ${pointAt(end, radius).join(' ')}`;
}

/** Angles are in degrees, clockwise from the top. */
function pointAt(angle: number, distance: number): [x: string, y: string] {
  const turn = (angle * Math.PI) / 180;
  return [(center + distance * Math.sin(turn)).toFixed(2), (center - distance * Math.cos(turn)).toFixed(2)];
}
