/** What happens between a press and its release. */
export interface Drag {
  move?(event: PointerEvent): void;
  /** The pointer was let go. */
  end?(event: PointerEvent): void;
  /** The system took the pointer away, so nothing of the drag should stay. */
  cancel?(event: PointerEvent): void;
  /** Escape was pressed: all is to be as it was before the press. Default: as when the system takes the pointer away. */
  revert?(): void;
}

/** The distance in pixels from which on a moving press is a drag. Below it, the press is a click with a tremor. */
export function dragThreshold({ pointerType }: PointerEvent): number {
  return pointerType === 'touch' ? 8 : 3;
}

/**
 * Follows the pointer from a press of the main button on the element until it is let go, wherever it goes meanwhile.
 * `begin` answers with nothing where a press starts no drag. Escape ends the drag, and does nothing else then.
 */
export function onDrag(element: HTMLElement, begin: (event: PointerEvent) => Drag | undefined): void {
  let drag: Drag | undefined;
  let pointer = 0;
  let latest: PointerEvent;
  /** Nothing moves the drag any more. */
  const leave = () => {
    const left = drag;
    drag = undefined;
    removeEventListener('keydown', onKeyDown, true);
    return left;
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    const left = leave();
    // An element that left the page meanwhile hears of no end.
    if (!element.hasPointerCapture(pointer)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (left?.revert) left.revert();
    else left?.cancel?.(latest);
  };
  element.addEventListener('pointerdown', (event) => {
    if (event.button !== 0) return;
    if (drag && element.hasPointerCapture(pointer)) return;
    leave()?.cancel?.(event);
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
    const finished = leave();
    if (event.type === 'pointerup') finished?.end?.(event);
    else finished?.cancel?.(event);
  };
  element.addEventListener('pointerup', finish);
  element.addEventListener('pointercancel', finish);
  element.addEventListener('lostpointercapture', finish);
}
