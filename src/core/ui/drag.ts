import { isApplePlatform } from '../shortcuts';

/** The handlers of a drag. */
export interface Drag {
  move?(event: PointerEvent): void;
  /** The pointer was released. */
  end?(event: PointerEvent): void;
  /** Called in place of `end` if the browser cancels the pointer, for example to scroll. */
  cancel?(event: PointerEvent): void;
  /** Escape was pressed: restores the state before the press. Default: `cancel`. */
  revert?(): void;
}

/** The minimum distance of a drag in pixels. A press that moves less is a click. */
export function dragThreshold({ pointerType }: PointerEvent): number {
  return pointerType === 'touch' ? 8 : 3;
}

/** Whether a press can start a drag. On a Mac, Control with a click opens the context menu, as the right button does. */
export function isMainPress({ button, ctrlKey }: PointerEvent): boolean {
  return button === 0 && !(ctrlKey && isApplePlatform());
}

/**
 * Captures the pointer from a press of the main button on the element until its release. `begin` returns nothing if the
 * press starts no drag. Escape ends the drag, and is not handled by anything else.
 */
export function onDrag(element: HTMLElement, begin: (event: PointerEvent) => Drag | undefined): void {
  let drag: Drag | undefined;
  let pointer = 0;
  let latest: PointerEvent;
  /** Ends the drag and returns its handlers. */
  const detach = () => {
    const ended = drag;
    drag = undefined;
    removeEventListener('keydown', onKeyDown, true);
    return ended;
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    const cancelled = detach();
    // An element that was removed from the page gets no end event.
    if (!element.hasPointerCapture(pointer)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (cancelled?.revert) cancelled.revert();
    else cancelled?.cancel?.(latest);
  };
  element.addEventListener('pointerdown', (event) => {
    if (!isMainPress(event)) return;
    if (drag && element.hasPointerCapture(pointer)) return;
    detach()?.cancel?.(event);
    drag = begin(event);
    if (!drag) return;
    latest = event;
    addEventListener('keydown', onKeyDown, true);
    pointer = event.pointerId;
    element.setPointerCapture(pointer);
  });
  element.addEventListener('pointermove', (event) => {
    if (event.pointerId !== pointer) return;
    latest = event;
    drag?.move?.(event);
  });
  const finish = (event: PointerEvent) => {
    if (!drag || event.pointerId !== pointer) return;
    const finished = detach();
    if (event.type === 'pointerup') finished?.end?.(event);
    else finished?.cancel?.(event);
  };
  element.addEventListener('pointerup', finish);
  element.addEventListener('pointercancel', finish);
  element.addEventListener('lostpointercapture', finish);
}
