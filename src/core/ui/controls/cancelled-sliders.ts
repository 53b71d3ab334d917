/**
 * Restores the value of a slider when its drag is cancelled: by Escape, which would otherwise close the dialog, or
 * because the touch turns into scrolling. Browsers move the thumb to the finger at once, before they detect that.
 */
export function revertCancelledSliders(): void {
  let pressed: { slider: HTMLInputElement; value: string; isTouch: boolean } | undefined;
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
      // Other buttons may open the browser's context menu, after which no release is reported.
      const isSlider = button === 0 && target instanceof HTMLInputElement && target.type === 'range';
      const slider = isSlider ? target : undefined;
      pressed = slider && { slider, value: slider.value, isTouch: pointerType === 'touch' };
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
    if (pressed?.isTouch) restore();
  });
  addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'Escape' || !pressed) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      // Changing the type ends the browser's drag. In Firefox, nothing else does.
      pressed.slider.type = 'text';
      pressed.slider.type = 'range';
      restore();
    },
    { capture: true },
  );
}
