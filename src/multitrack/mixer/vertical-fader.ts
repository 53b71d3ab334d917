import { onValueKeys } from '../../core/ui/controls/value-keys';
import { dragThreshold, onDrag } from '../../core/ui/drag';
import { buildElement } from '../../core/ui/element';
import { createManualAnimation } from '../../core/ui/manual-animation';
import { silentVolume } from '../../session/records';
import { faderDbToPosition, faderPositionToDb, maxVolume } from '../fader-curve';
import { formatVolumeDb } from '../level-text';

/** The lowest level of the fader. Below it is silence. */
const minDb = -60;
const fineFactor = 0.2;

interface FaderOptions {
  readonly value: number;
  readonly label: string;
  /** Called during a movement. */
  onInput(value: number): void;
  /** Called at the end of a movement. */
  onChange(value: number): void;
}

export interface VerticalFader extends HTMLElement {
  /** Changes the value without calling the listeners. */
  setValue(value: number): void;
  getValue(): number;
}

/** A volume fader in dB with the usual taper of mixers: fine around 0 dB, coarse at low levels. */
export function createVerticalFader(options: FaderOptions): VerticalFader {
  let value = faderValue(options.value);
  const cap = buildElement('div.cap');
  const carriage = buildElement('div.carriage', cap);
  const fader = buildElement(
    'div.fader',
    {
      role: 'slider',
      tabIndex: 0,
      'aria-label': options.label,
      'aria-orientation': 'vertical',
      'aria-valuemin': silentVolume,
      'aria-valuemax': maxVolume,
    },
    carriage,
  );

  // Automation moves many caps at once. With a transform style for each, the browser would compute the page's layers
  // again; a paused animation avoids that.
  const capAnimation = createManualAnimation(
    carriage,
    { translate: ['0', '0 -100%'] },
    { duration: 1000, fill: 'both' },
  );

  const setValue = (next: number) => {
    value = faderValue(next);
    capAnimation.currentTime = 1000 * faderDbToPosition(value);
    fader.ariaValueNow = String(value);
    fader.ariaValueText = formatVolumeDb(value);
  };
  const set = (next: number, isFinal = true) => {
    const before = value;
    setValue(next);
    if (isFinal) options.onChange(value);
    else if (value !== before) options.onInput(value);
  };

  onDrag(fader, (press) => {
    if (press.altKey) {
      set(0);
      return undefined;
    }
    const before = value;
    const { top, height } = fader.getBoundingClientRect();
    // A touch may be a horizontal swipe that scrolls the mixer, and the finger hides the fader. So the fader only moves
    // after a vertical drag, relative to its position.
    let isDragging = press.pointerType !== 'touch';
    if (isDragging && press.target !== cap) set(faderPositionToDb(1 - (press.clientY - top) / height), false);
    let position = faderDbToPosition(value);
    let y = press.clientY;
    const finish = () => isDragging && set(value);
    return {
      move({ clientY, shiftKey }) {
        if (!isDragging && Math.abs(clientY - y) < dragThreshold(press)) return;
        if (isDragging) position += ((y - clientY) / height) * (shiftKey ? fineFactor : 1);
        isDragging = true;
        y = clientY;
        set(faderPositionToDb(position), false);
      },
      end: finish,
      cancel: finish,
      revert: () => isDragging && set(before),
    };
  });
  fader.addEventListener('dblclick', () => set(0));
  onValueKeys(fader, {
    next: (event) => valueAfterKey(value, event),
    getValue: () => value,
    input: (next) => set(next, false),
    commit: set,
  });
  setValue(value);
  return Object.assign(fader, { setValue, getValue: () => value });
}

function faderValue(value: number): number {
  const rounded = Math.min(maxVolume, Math.round(value * 10) / 10);
  return rounded >= minDb ? rounded + 0 : silentVolume;
}

function valueAfterKey(value: number, { key, shiftKey }: KeyboardEvent): number | null {
  const up = (by: number) => (value < minDb ? minDb : value + by);
  const down = (by: number) => (Math.round((value - by) * 10) / 10 <= minDb ? silentVolume : value - by);
  const step = shiftKey ? 0.1 : 0.5;
  switch (key) {
    case 'ArrowUp':
    case 'ArrowRight':
      return up(step);
    case 'ArrowDown':
    case 'ArrowLeft':
      return down(step);
    case 'PageUp':
      return up(3);
    case 'PageDown':
      return down(3);
    case 'Home':
      return maxVolume;
    case 'End':
      return silentVolume;
    case '0':
    case 'Delete':
    case 'Backspace':
      return 0;
    default:
      return null;
  }
}
