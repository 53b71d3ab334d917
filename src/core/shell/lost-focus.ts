import type { App } from '../app';

/**
 * Takes the keyboard to a neighbour, or back to the editor, when what had the focus is gone or has turned itself off,
 * such as a button after its last use: the browser would leave it nowhere. Returns the function that looks, to be
 * called when something in the window may have changed.
 */
export function recoverLostFocus(app: App, container: HTMLElement): () => void {
  let focused: HTMLElement | null = null;
  container.addEventListener('focusin', ({ target }) => {
    focused = target as HTMLElement;
  });
  const look = () => {
    if (!focused || document.activeElement !== document.body) return;
    const lost = focused;
    if (lost.isConnected && !lost.matches(':disabled')) return;
    focused = null;
    const buttons = [...(lost.parentElement?.querySelectorAll<HTMLElement>('button') ?? [])];
    const after = buttons.slice(buttons.indexOf(lost) + 1);
    const neighbour = [...after, ...buttons.toReversed()].find((button) => button.matches(':enabled'));
    const target = lost.isConnected && neighbour ? neighbour : app.focusTarget();
    target?.focus({ preventScroll: true });
  };
  // Panels draw in the same frame, and some of them later.
  return () => void setTimeout(look);
}
