/**
 * Gives a slider the value back that it had before it was pressed: for Escape, which else would close its dialog, and
 * when the finger that came down on it goes on to scroll. The browser moves the thumb to the finger at once, before it
 * can know.
 */
export function revertCancelledSliders(): void {
  let pressed: { slider: HTMLInputElement; value: string; finger: boolean } | undefined;
  const restore = () => {
    const { slider, value } = pressed!;
    pressed = undefined;
    if (slider.value === value) return;
    slider.value = value;
    for (const type of ['input', 'change']) slider.dispatchEvent(new Event(type, { bubbles: true }));
  };
  document.addEventListener(
    'pointerdown',
    ({ target, pointerType, button }) => {
      // Where another button opens the browser's menu, nothing tells that it was let go.
      const isSlider = button === 0 && target instanceof HTMLInputElement && target.type === 'range';
      const slider = isSlider ? target : undefined;
      pressed = slider && { slider, value: slider.value, finger: pointerType === 'touch' };
    },
    { capture: true },
  );
  document.addEventListener(
    'pointerup',
    () => {
      pressed = undefined;
    },
    { capture: true },
  );
  document.addEventListener('pointercancel', () => {
    if (pressed?.finger) restore();
  });
  addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'Escape' || !pressed) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      // That ends the browser's own drag. In Firefox, nothing less does.
      pressed.slider.type = 'text';
      pressed.slider.type = 'range';
      restore();
    },
    { capture: true },
  );
}
