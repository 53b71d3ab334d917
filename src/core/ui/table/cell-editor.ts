import { buildElement } from '../element';
import { keepTypingKeys } from '../text-keys';

/**
 * Lets a cell's text be typed anew in its place. Enter or leaving the cell hands the text over, Escape does not;
 * `finish` gets null when nothing was changed, and whether the user ended it by a key and is still there.
 */
export function editCell(
  cell: HTMLElement,
  label: string,
  text: string,
  finish: (text: string | null, byKey: boolean) => void,
): void {
  const before = [...cell.childNodes];
  let open = true;
  const end = (changed: string | null, byKey: boolean) => {
    if (!open) return;
    open = false;
    cell.replaceChildren(...before);
    finish(changed === text ? null : changed, byKey);
  };
  const input = buildElement('input.cell-editor', {
    type: 'text',
    value: text,
    'aria-label': label,
    onblur: () => end(input.value, false),
    onkeydown(event: KeyboardEvent) {
      keepTypingKeys(event);
      if (event.isComposing) return;
      // What Tab leads to next, such as a list in the same row, must find the new text drawn.
      if (event.key === 'Enter' || event.key === 'Tab') end(input.value, true);
      if (event.key === 'Escape') end(null, true);
    },
  });
  cell.replaceChildren(input);
  input.focus();
  input.select();
}
