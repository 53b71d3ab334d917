/** A little longer than browsers wait that ask by themselves. */
const holdMs = 600;
/** A finger at rest trembles. */
const restPixels = 10;

/**
 * Has a finger that rests ask for the menu of what lies there, as the second button of a mouse does. Some browsers do so
 * by themselves, those of iPhones and iPads never.
 */
export function openMenuOnLongPress(): void {
  let press: PointerEvent | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** Lifted, the finger that has opened a menu would click on what lies under it. */
  let held = false;
  const forget = () => {
    clearTimeout(timer);
    press = null;
  };

  const listen = <Name extends keyof WindowEventMap>(
    name: Name,
    act: (event: WindowEventMap[Name]) => void,
  ) => addEventListener(name, act, { capture: true, passive: false });
  listen('pointerdown', (event) => {
    forget();
    if (event.pointerType !== 'touch' || !event.isPrimary) return;
    held = false;
    press = event;
    timer = setTimeout(() => {
      const { clientX, clientY, pointerType } = event;
      const target = event.target as Element;
      if (isTurned(target) || target.closest('[role=menu]')) return;
      const place = { clientX, clientY, pointerType, bubbles: true, cancelable: true };
      target.dispatchEvent(new PointerEvent('contextmenu', place));
    }, holdMs);
  });
  listen('pointermove', ({ clientX, clientY }) => {
    if (press && Math.hypot(clientX - press.clientX, clientY - press.clientY) > restPixels) forget();
  });
  for (const end of ['pointerup', 'pointercancel', 'dragstart'] as const) listen(end, forget);
  listen('contextmenu', (event) => {
    const byFinger = press !== null || (event as PointerEvent).pointerType === 'touch';
    forget();
    if (!byFinger) return;
    if (isTurned(event.target as Element)) {
      // Whoever holds a knob still is about to turn it.
      event.preventDefault();
      event.stopImmediatePropagation();
    } else {
      setTimeout(() => {
        held = event.defaultPrevented;
      });
    }
  });
  listen('touchend', (event) => {
    if (held && event.cancelable) event.preventDefault();
    held = false;
  });
}

function isTurned(target: Element): boolean {
  return target.closest('[role=slider], [role=spinbutton], input[type=range]') !== null;
}
