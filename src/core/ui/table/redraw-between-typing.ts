import { redrawWhileShown } from '../animation-frames';

/**
 * Like `redrawWhileShown`, but delays the redraw while someone types in a field of `el`, until the field loses the
 * focus.
 */
export function redrawBetweenTyping(el: HTMLElement, draw: () => void) {
  let missed = false;
  const panel = redrawWhileShown(() => {
    missed = isTypingIn(el);
    if (!missed) draw();
  });
  el.addEventListener('focusout', () => {
    if (missed) panel.redraw();
  });
  return panel;
}

function isTypingIn(el: HTMLElement): boolean {
  const { activeElement } = document;
  return el.contains(activeElement) && activeElement!.matches('input:not([type=checkbox]), select, textarea');
}
