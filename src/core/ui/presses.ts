/**
 * Calls back before anything in the element acts on a press or a key, such as to begin a new step of the history. A key
 * that is held goes on with what it began.
 */
export function beforeEachPress(el: HTMLElement, handler: () => void): void {
  el.addEventListener('pointerdown', handler, true);
  el.addEventListener('keydown', ({ repeat }) => repeat || handler(), true);
}
