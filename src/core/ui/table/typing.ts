import { redrawWhileShown } from '../frames';

/**
 * Redraws a panel like `redrawWhileShown`, but leaves alone what someone is typing in `el`: the redraw then
 * waits until the field is left.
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
