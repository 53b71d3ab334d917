import { buildElement } from '../element';
import { onWheelSteps } from '../wheel-steps';
import type { Plot } from './plot';
import { relativePosition, trackPointer } from './track-pointer';

/** How a handle stands on its plot and reads in a screen reader. */
export interface PlotHandle {
  readonly label: string;
  /** Where its middle is, as style lengths from the left and the top. */
  readonly left: string;
  readonly top: string;
  /** Its place or value as a number, and the lowest and highest that it could be. */
  readonly value: number;
  readonly min: number;
  readonly max: number;
  readonly valueText: string;
  readonly title?: string;
  /** A letter or two in the handle. */
  readonly text?: string;
  /** Shown as switched off. */
  readonly off?: boolean;
  readonly hidden?: boolean;
}

/** What people do with handles. `index` counts them in the order in which they are shown. */
export interface PlotHandleActions {
  /** Places are fractions of the plot, `y` downwards. */
  drag?(index: number, x: number, y: number, event: PointerEvent): void;
  /** Called for a press. What it gives brings back all that the drag changes: Escape takes it back. */
  snapshot(): () => void;
  /** False leaves the key to the dialog. */
  key?(index: number, event: KeyboardEvent): boolean;
  /** Turned up or down. False lets the page scroll. */
  wheel?(index: number, up: boolean): boolean;
  doubleClick?(index: number): void;
}

export interface PlotHandles {
  /** Moves the handles, and makes them anew only when their number changes. One of them keeps the focus. */
  show(handles: readonly PlotHandle[]): void;
  focus(index: number): void;
  /** The handle with the focus, -1 if none has it. */
  focused(): number;
}

/** The points of a graph that can be dragged, each a slider for the keyboard and for screen readers. */
export function createPlotHandles({ el, layer }: Plot, actions: PlotHandleActions): PlotHandles {
  let buttons: HTMLButtonElement[] = [];

  /** Where handles stand close, what can be hit of one lies over the next. */
  const nearestTo = (press: PointerEvent, pressed: number) => {
    const distances = buttons.map((button) => {
      const { x, y } = offsetFrom(button, press);
      return button.hidden ? Number.POSITIVE_INFINITY : Math.hypot(x, y);
    });
    const least = Math.min(...distances);
    return least < distances[pressed] ? distances.indexOf(least) : pressed;
  };

  const build = (index: number) => {
    const button = buildElement('button.plot-handle', { type: 'button', role: 'slider' });
    let meant = index;
    // The handle stays under the pointer where it was gripped, and does not jump to it.
    let grip = { x: 0, y: 0 };
    const drag = (_x: number, _y: number, event: PointerEvent) => {
      const middle = { clientX: event.clientX - grip.x, clientY: event.clientY - grip.y };
      actions.drag?.(meant, ...relativePosition(el, middle), event);
    };
    trackPointer(button, el, drag, () => actions.snapshot());
    button.addEventListener('pointerdown', (press) => {
      meant = nearestTo(press, index);
      grip = offsetFrom(buttons[meant], press);
      buttons[meant].focus({ preventScroll: true });
    });
    button.addEventListener('keydown', (event) => {
      if (event.ctrlKey || event.metaKey || !actions.key?.(index, event)) return;
      event.preventDefault();
      event.stopPropagation();
    });
    onWheelSteps(button, (up) => actions.wheel?.(index, up) ?? false);
    button.addEventListener('dblclick', (event) => {
      event.stopPropagation();
      actions.doubleClick?.(meant);
    });
    return button;
  };

  return {
    show(handles) {
      if (handles.length !== buttons.length) {
        const focused = buttons.indexOf(document.activeElement as HTMLButtonElement);
        buttons = handles.map((_, index) => build(index));
        layer.replaceChildren(...buttons);
        buttons[Math.min(focused, buttons.length - 1)]?.focus({ preventScroll: true });
      }
      handles.forEach((handle, index) => place(buttons[index], handle));
    },
    focus: (index) => buttons[index]?.focus({ preventScroll: true }),
    focused: () => buttons.indexOf(document.activeElement as HTMLButtonElement),
  };
}

/** How far the pointer is from the middle of a handle. */
function offsetFrom(button: HTMLElement, { clientX, clientY }: PointerEvent): { x: number; y: number } {
  const { left, top, width, height } = button.getBoundingClientRect();
  return { x: clientX - left - width / 2, y: clientY - top - height / 2 };
}

function place(button: HTMLButtonElement, handle: PlotHandle): void {
  const { label, left, top, valueText, title = `${label}: ${valueText}`, text = '' } = handle;
  button.style.left = left;
  button.style.top = top;
  button.hidden = handle.hidden ?? false;
  button.classList.toggle('off', handle.off ?? false);
  if (button.textContent !== text) button.textContent = text;
  button.title = title;
  button.ariaLabel = label;
  button.ariaValueText = valueText;
  button.ariaValueMin = String(handle.min);
  button.ariaValueMax = String(handle.max);
  button.ariaValueNow = String(handle.value);
}
