import { memoize } from '../memoize';
import { isApplePlatform } from '../shortcuts';

const doubleClickMs = 500;
/** Largest distance between the presses of a double-click, in pixels. */
const doubleClickPixels = { mouse: 5, touch: 20 };

/** Stored in place of the event, which would keep the pressed element and its document in memory. */
type Press = Pick<PointerEvent, 'clientX' | 'clientY' | 'pointerType' | 'timeStamp'>;

let layerCount = 0;
const layerId = memoize((_: Element) => ++layerCount);

/**
 * Ignores the second press of a double-click if a menu or a dialog has opened or closed under the pointer since the
 * first. It would act on whatever lies there now, such as the selection beneath an OK button.
 */
export function preventClickThrough(): void {
  let latest: Press | null = null;
  let pressedLayer: number | null = null;
  let ignored = false;

  const onPointerDown = (event: PointerEvent) => {
    const { target, clientX, clientY, pointerType, timeStamp } = event;
    const layerElement = (target as Element).closest('.menu, .dialog-backdrop');
    const layer = layerElement && layerId(layerElement);
    ignored = latest !== null && isDoubleClick(latest, event) && layer !== pressedLayer;
    if (ignored) {
      event.stopImmediatePropagation();
      return;
    }
    // An ignored press doesn't extend the time in which presses are ignored.
    latest = { clientX, clientY, pointerType, timeStamp };
    pressedLayer = layer;
  };
  const onMouseEvent = (event: MouseEvent) => {
    // Clicks by keys and screen readers have no pointer press before them.
    if (!(ignored || hasOpenedMenu(event)) || event.detail === 0) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  addEventListener('pointerdown', onPointerDown, true);
  for (const type of ['mousedown', 'click', 'dblclick'] as const) addEventListener(type, onMouseEvent, true);
}

function isDoubleClick(first: Press, second: Press): boolean {
  const distance = Math.hypot(second.clientX - first.clientX, second.clientY - first.clientY);
  const maxDistance = second.pointerType === 'touch' ? doubleClickPixels.touch : doubleClickPixels.mouse;
  return distance <= maxDistance && second.timeStamp - first.timeStamp < doubleClickMs;
}

/** In Safari, Control with a click opens the context menu, and then also clicks. In the menu, only the click counts. */
function hasOpenedMenu({ type, ctrlKey, target }: MouseEvent): boolean {
  return type === 'click' && ctrlKey && isApplePlatform() && !(target as Element).closest('.menu');
}
