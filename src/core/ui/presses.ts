/**
 * Calls back before anything in the element acts on a press or a key, such as to begin a new step of the history. A key
 * that is held goes on with what it began.
 */
export function beforeEachPress(el: HTMLElement, handler: () => void): void {
  el.addEventListener('pointerdown', handler, true);
  el.addEventListener('keydown', ({ repeat }) => repeat || handler(), true);
}

/** Work that begins anew only when it has ended: a double-click on what has to fetch its dialog opens one. */
export function ignoreWhileRunning<Args extends unknown[], Result>(
  work: (...args: Args) => Promise<Result>,
): (...args: Args) => Promise<Result | null> {
  let running = false;
  return async (...args) => {
    if (running) return null;
    running = true;
    try {
      return await work(...args);
    } finally {
      running = false;
    }
  };
}
