import { onDrag } from '../drag';

/**
 * Returns the position of a pointer as fractions of an element's size, from the upper left corner, clamped to 0 to 1.
 */
export function relativePosition(
  element: Element,
  { clientX, clientY }: { clientX: number; clientY: number },
): [x: number, y: number] {
  const { left, top, width, height } = element.getBoundingClientRect();
  const fraction = (distance: number, size: number) => Math.min(1, Math.max(0, distance / size || 0));
  return [fraction(clientX - left, width), fraction(clientY - top, height)];
}

/**
 * Calls `onMove` during a drag of the handle, with the pointer's position relative to another element. `snapshot` is
 * called when the drag starts, and returns a function that restores all values that the drag changes, for Escape.
 */
export function trackPointer(
  handle: HTMLElement,
  reference: HTMLElement,
  onMove: (x: number, y: number, event: PointerEvent) => void,
  snapshot: () => () => void,
): void {
  onDrag(handle, (press) => {
    press.preventDefault();
    press.stopPropagation();
    handle.focus({ preventScroll: true });
    return {
      move: (event) => onMove(...relativePosition(reference, event), event),
      revert: snapshot(),
    };
  });
}
