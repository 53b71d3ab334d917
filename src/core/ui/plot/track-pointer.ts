import { onDrag } from '../drag';

/** A place inside an element's box as fractions of its size, from the upper left corner. Never outside it. */
export function relativePosition(
  element: Element,
  { clientX, clientY }: { clientX: number; clientY: number },
): [x: number, y: number] {
  const { left, top, width, height } = element.getBoundingClientRect();
  const fraction = (distance: number, size: number) => Math.min(1, Math.max(0, distance / size || 0));
  return [fraction(clientX - left, width), fraction(clientY - top, height)];
}

/**
 * Follows the pointer from a press on the handle until it is let go, and tells its place inside the reference element's
 * box. `hold` is called for the press, and gives what brings back all that the drag changes: Escape takes it back.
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
