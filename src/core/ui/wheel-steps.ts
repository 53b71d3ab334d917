/** How far a wheel or two fingers move for a step, in pixels. A notch of a mouse wheel is a step at least. */
const stepPixels = 40;

/** Two turns so many milliseconds apart are two movements. */
const pause = 200;

/**
 * Calls `step` as the wheel turns over an element: once a notch, and as often as that on a trackpad. Where it answers
 * false, the page scrolls.
 */
export function onWheelSteps(element: HTMLElement, step: (up: boolean) => boolean): void {
  let turned = 0;
  let last = Number.NEGATIVE_INFINITY;
  let handled = false;
  const onWheel = (event: WheelEvent) => {
    if (event.deltaY === 0 || event.ctrlKey) return;
    turned += Math.abs(event.deltaMode === WheelEvent.DOM_DELTA_PIXEL ? event.deltaY : stepPixels);
    if (turned >= stepPixels || event.timeStamp - last > pause) {
      turned = 0;
      handled = step(event.deltaY < 0);
    }
    last = event.timeStamp;
    if (handled) event.preventDefault();
  };
  element.addEventListener('wheel', onWheel, { passive: false });
}
