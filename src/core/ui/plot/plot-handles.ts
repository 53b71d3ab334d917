import { buildElement, setText } from '../element';
import { onWheelSteps } from '../wheel-steps';
import type { Plot } from './plot';
import { relativePosition, trackPointer } from './track-pointer';

/** The position, value and label of a handle. */
export interface PlotHandle {
  readonly label: string;
  /** The position of its centre, as CSS lengths. */
  readonly left: string;
  readonly top: string;
  /** The value for screen readers, with its limits. */
  readonly value: number;
  readonly min: number;
  readonly max: number;
  readonly valueText: string;
  readonly title?: string;
  /** One or two letters on the handle. */
  readonly text?: string;
  /** Whether it is shown as disabled. */
  readonly off?: boolean;
  readonly hidden?: boolean;
}

/** The callbacks of handles. `index` is the position in the list of handles. */
export interface PlotHandleActions {
  /** `x` and `y` are fractions of the plot's size, from the upper left corner. */
  drag?(index: number, x: number, y: number, event: PointerEvent): void;
  /** Called when a drag starts. Returns a function that restores all values that the drag changes, for Escape. */
  snapshot(): () => void;
  /** Returns whether the key was handled. */
  key?(index: number, event: KeyboardEvent): boolean;
  /** Called for steps of the mouse wheel. Returns false to let the page scroll. */
  wheel?(index: number, up: boolean): boolean;
  doubleClick?(index: number): void;
}

export interface PlotHandles {
  /** Updates the handles. The elements are only replaced if their number changes, and one of them keeps the focus. */
  show(handles: readonly PlotHandle[]): void;
  focus(index: number): void;
  /** The index of the focused handle, or -1. */
  focused(): number;
}

/** Creates draggable points on a graph. Each is a slider for the keyboard and for screen readers. */
export function createPlotHandles({ el, layer }: Plot, actions: PlotHandleActions): PlotHandles {
  let buttons: HTMLButtonElement[] = [];

  /** Returns the handle whose centre is nearest to a press, since the hit areas of handles overlap. */
  const nearestHandle = (press: PointerEvent, pressed: number) => {
    const distances = buttons.map((button) => {
      const { x, y } = offsetFrom(button, press);
      return button.hidden ? Number.POSITIVE_INFINITY : Math.hypot(x, y);
    });
    const minDistance = Math.min(...distances);
    return minDistance < distances[pressed] ? distances.indexOf(minDistance) : pressed;
  };

  const build = (index: number) => {
    const button = buildElement('button.plot-handle', { type: 'button', role: 'slider' });
    let dragged = index;
    // Keeps the distance between pointer and centre, so that the handle doesn't jump.
    let gripOffset = { x: 0, y: 0 };
    const drag = (_x: number, _y: number, event: PointerEvent) => {
      const middle = { clientX: event.clientX - gripOffset.x, clientY: event.clientY - gripOffset.y };
      actions.drag?.(dragged, ...relativePosition(el, middle), event);
    };
    trackPointer(button, el, drag, () => actions.snapshot());
    button.addEventListener('pointerdown', (press) => {
      dragged = nearestHandle(press, index);
      gripOffset = offsetFrom(buttons[dragged], press);
      buttons[dragged].focus({ preventScroll: true });
    });
    button.addEventListener('keydown', (event) => {
      if (event.ctrlKey || event.metaKey || !actions.key?.(index, event)) return;
      event.preventDefault();
      event.stopPropagation();
    });
    onWheelSteps(button, (up) => actions.wheel?.(index, up) ?? false);
    button.addEventListener('dblclick', (event) => {
      event.stopPropagation();
      actions.doubleClick?.(dragged);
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
      handles.forEach((handle, index) => updateHandle(buttons[index], handle));
    },
    focus: (index) => buttons[index]?.focus({ preventScroll: true }),
    focused: () => buttons.indexOf(document.activeElement as HTMLButtonElement),
  };
}

/** The distance of the pointer from the centre of a handle. */
function offsetFrom(button: HTMLElement, { clientX, clientY }: PointerEvent): { x: number; y: number } {
  const { left, top, width, height } = button.getBoundingClientRect();
  return { x: clientX - left - width / 2, y: clientY - top - height / 2 };
}

function updateHandle(button: HTMLButtonElement, handle: PlotHandle): void {
  const { label, left, top, valueText, title = `${label}: ${valueText}`, text = '' } = handle;
  button.style.left = left;
  button.style.top = top;
  button.hidden = handle.hidden ?? false;
  button.classList.toggle('off', handle.off ?? false);
  setText(button, text);
  button.title = title;
  button.ariaLabel = label;
  button.ariaValueText = valueText;
  button.ariaValueMin = String(handle.min);
  button.ariaValueMax = String(handle.max);
  button.ariaValueNow = String(handle.value);
}
