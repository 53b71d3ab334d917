/**
 * Gives a slider its value back when the finger that came down on it goes on to scroll the dialog. The browser moves
 * the thumb to the finger at once, before it can know.
 */
export function restoreScrolledSliders(): void {
  let touched: { slider: HTMLInputElement; value: string } | undefined;
  document.addEventListener(
    'pointerdown',
    ({ target, pointerType }) => {
      const slider = target instanceof HTMLInputElement && target.type === 'range' ? target : undefined;
      touched = slider && pointerType === 'touch' ? { slider, value: slider.value } : undefined;
    },
    { capture: true },
  );
  document.addEventListener('pointercancel', () => {
    if (!touched) return;
    const { slider, value } = touched;
    touched = undefined;
    if (slider.value === value) return;
    slider.value = value;
    for (const type of ['input', 'change']) slider.dispatchEvent(new Event(type, { bubbles: true }));
  });
}
