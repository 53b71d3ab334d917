/** The scroll distance of a step in pixels. A notch of a mouse wheel is at least one step. */
const stepPixels = 40;

/** After a pause of this length in milliseconds, the next event is a step at once. */
const pauseMs = 200;

/**
 * Calls `step` for each notch of the mouse wheel over an element, and for the same distance on a trackpad. If it
 * returns false, the page scrolls.
 */
export function onWheelSteps(element: HTMLElement, step: (up: boolean) => boolean): void {
  let distance = 0;
  let last = Number.NEGATIVE_INFINITY;
  let handled = false;
  const onWheel = (event: WheelEvent) => {
    if (event.deltaY === 0 || event.ctrlKey) return;
    distance += Math.abs(event.deltaMode === WheelEvent.DOM_DELTA_PIXEL ? event.deltaY : stepPixels);
    if (distance >= stepPixels || event.timeStamp - last > pauseMs) {
      distance = 0;
      handled = step(event.deltaY < 0);
    }
    last = event.timeStamp;
    if (handled) event.preventDefault();
  };
  element.addEventListener('wheel', onWheel, { passive: false });
}
