/**
 * Calls a handler before any other listener in the element gets a press or a key, for example to begin a new undo step.
 * Repeats of a held key belong to the same step.
 */
export function beforeEachPress(el: HTMLElement, handler: () => void): void {
  el.addEventListener('pointerdown', handler, true);
  el.addEventListener('keydown', ({ repeat }) => repeat || handler(), true);
}
