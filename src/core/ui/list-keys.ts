/**
 * Keeps Space for playback after a click in a list whose rows can be pressed by Enter and Space. Rows that are reached
 * by keyboard take both keys.
 */
export function keepSpaceForPlayback(list: HTMLElement): void {
  list.addEventListener('pointerdown', () => list.setAttribute('data-enter-only', ''));
  const onKey = ({ key }: KeyboardEvent) => {
    if (key === 'Tab' || key.startsWith('Arrow')) list.removeAttribute('data-enter-only');
  };
  list.addEventListener('keydown', onKey, true);
  // The Tab key is released in the list that it leads to.
  list.addEventListener('keyup', onKey);
}

/** Whether a key presses the focused row of such a list. */
export function activatesRow(list: HTMLElement, { key }: KeyboardEvent): boolean {
  return key === 'Enter' || (key === ' ' && !list.matches('[data-enter-only]'));
}
