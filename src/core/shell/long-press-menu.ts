/** Slightly longer than the long press of browsers that send "contextmenu" themselves. */
const longPressMs = 600;
/** The tolerance for a finger that doesn't move, in pixels. */
const maxMovePixels = 10;

/** Opens the context menu on a long press. Some browsers do that themselves, those of iPhones and iPads never. */
export function openMenuOnLongPress(): void {
  let press: PointerEvent | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** Whether the press has opened a menu. Its end must not click on the element below. */
  let hasOpenedMenu = false;
  const cancelPress = () => {
    clearTimeout(timer);
    press = null;
  };

  const listen = <Name extends keyof WindowEventMap>(
    name: Name,
    act: (event: WindowEventMap[Name]) => void,
  ) => addEventListener(name, act, { capture: true, passive: false });
  listen('pointerdown', (event) => {
    cancelPress();
    if (event.pointerType !== 'touch' || !event.isPrimary) return;
    hasOpenedMenu = false;
    press = event;
    timer = setTimeout(() => {
      const { clientX, clientY, pointerType } = event;
      const target = event.target as Element;
      if (isSlider(target) || target.closest('[role=menu]')) return;
      const place = { clientX, clientY, pointerType, bubbles: true, cancelable: true };
      target.dispatchEvent(new PointerEvent('contextmenu', place));
    }, longPressMs);
  });
  listen('pointermove', ({ clientX, clientY }) => {
    if (press && Math.hypot(clientX - press.clientX, clientY - press.clientY) > maxMovePixels) cancelPress();
  });
  for (const end of ['pointerup', 'pointercancel', 'dragstart'] as const) listen(end, cancelPress);
  listen('contextmenu', (event) => {
    const isTouch = press !== null || (event as PointerEvent).pointerType === 'touch';
    cancelPress();
    if (!isTouch) return;
    if (isSlider(event.target as Element)) {
      // A long press on a knob is the start of a drag.
      event.preventDefault();
      event.stopImmediatePropagation();
    } else {
      setTimeout(() => {
        hasOpenedMenu = event.defaultPrevented;
      });
    }
  });
  listen('touchend', (event) => {
    if (hasOpenedMenu && event.cancelable) event.preventDefault();
    hasOpenedMenu = false;
  });
}

function isSlider(target: Element): boolean {
  return target.closest('[role=slider], [role=spinbutton], input[type=range]') !== null;
}
