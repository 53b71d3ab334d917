import type { App } from '../app';

/**
 * Moves the focus to a neighbouring button, or to the editor, if the focused element was removed or disabled, such as a
 * button after its last use. Returns a function that checks this. Call it when elements of the window may have changed.
 */
export function recoverLostFocus(app: App, container: HTMLElement): () => void {
  let focused: HTMLElement | null = null;
  container.addEventListener('focusin', ({ target }) => {
    focused = target as HTMLElement;
  });
  const recover = () => {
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
  // Delayed, since panels redraw in the same frame or later.
  return () => void setTimeout(recover);
}
