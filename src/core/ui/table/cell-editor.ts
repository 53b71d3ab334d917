import { buildElement } from '../element';
import { isComposing, stopTypingKeys } from '../text-keys';

/**
 * Lets a cell's text be typed anew in its place. Enter or leaving the cell hands the text over, Escape does not;
 * `finish` gets null when nothing was changed, and the key press by which the user ended it, who is still there
 * then. With true it answers that it has taken the focus on itself.
 */
export function editCell(
  cell: HTMLElement,
  label: string,
  text: string,
  finish: (text: string | null, press?: KeyboardEvent) => boolean,
): void {
  const before = [...cell.childNodes];
  let open = true;
  const end = (changed: string | null, press?: KeyboardEvent) => {
    if (!open) return false;
    open = false;
    cell.replaceChildren(...before);
    return finish(changed === text ? null : changed, press);
  };
  const input = buildElement('input.cell-editor', {
    type: 'text',
    value: text,
    'aria-label': label,
    onblur: () => end(input.value),
    onkeydown(event: KeyboardEvent) {
      stopTypingKeys(event);
      const { key } = event;
      if (isComposing(event) || !['Enter', 'Tab', 'Escape'].includes(key)) return;
      // What Tab leads to next, such as a list in the same row, must find the new text drawn.
      if (end(key === 'Escape' ? null : input.value, event)) event.preventDefault();
    },
  });
  cell.replaceChildren(input);
  input.focus();
  input.select();
}
