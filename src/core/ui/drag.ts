/** What happens between a press and its release. */
export interface Drag {
  move?(event: PointerEvent): void;
  /** The pointer was let go. */
  end?(event: PointerEvent): void;
  /** The system took the pointer away, so nothing of the drag should stay. */
  cancel?(event: PointerEvent): void;
}

/**
 * Follows the pointer from a press on the element until it is let go, wherever it goes meanwhile. `begin`
 * answers with nothing where a press starts no drag.
 */
export function onDrag(element: HTMLElement, begin: (event: PointerEvent) => Drag | undefined): void {
  let drag: Drag | undefined;
  let pointer = 0;
  element.addEventListener('pointerdown', (event) => {
    if (drag && element.hasPointerCapture(pointer)) return;
    drag?.cancel?.(event);
    drag = begin(event);
    if (!drag) return;
    pointer = event.pointerId;
    element.setPointerCapture(pointer);
  });
  element.addEventListener('pointermove', (event) => {
    if (event.pointerId === pointer) drag?.move?.(event);
  });
  const finish = (event: PointerEvent) => {
    if (!drag || event.pointerId !== pointer) return;
    const finished = drag;
    drag = undefined;
    if (event.type === 'pointerup') finished.end?.(event);
    else finished.cancel?.(event);
  };
  element.addEventListener('pointerup', finish);
  element.addEventListener('pointercancel', finish);
  element.addEventListener('lostpointercapture', finish);
}
