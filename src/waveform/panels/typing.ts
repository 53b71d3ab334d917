import { redrawWhileShown } from '../../core/ui/frames';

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

/**
 * Lets presses on a panel's buttons end what is being typed in its table, but not take the focus: the next Space
 * would press them again instead of playing.
 */
export function keepFocusFromButtons(panel: HTMLElement, table: HTMLElement): void {
  panel.addEventListener('mousedown', (event) => {
    if (!(event.target as Element).closest('button, .check')) return;
    event.preventDefault();
    if (isTypingIn(table)) (document.activeElement as HTMLElement).blur();
  });
}

function isTypingIn(el: HTMLElement): boolean {
  const { activeElement } = document;
  return el.contains(activeElement) && activeElement!.matches('input:not([type=checkbox]), select, textarea');
}
