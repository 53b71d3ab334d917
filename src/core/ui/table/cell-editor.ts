import { buildElement } from '../element';
import { isComposing, stopTypingKeys } from '../text-keys';

/**
 * Replaces a cell by a text field. Enter and leaving the field accept the text, Escape cancels. `finish` gets the text,
 * or null if it is unchanged, and the key press that has ended the edit, if there was one. It returns true if it has
 * moved the focus itself.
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
    onblur() {
      if (!open) return;
      if (input.value !== text) finish(input.value);
      text = input.value;
      // A shortcut such as Save takes the focus only to commit the text, and typing continues.
      queueMicrotask(() => document.activeElement !== input && end(text));
    },
    onkeydown(event: KeyboardEvent) {
      stopTypingKeys(event);
      const { key } = event;
      if (isComposing(event) || !['Enter', 'Tab', 'Escape'].includes(key)) return;
      // The next element in the tab order, such as a list in the same row, may only exist after the redraw.
      if (end(key === 'Escape' ? null : input.value, event)) event.preventDefault();
    },
  });
  cell.replaceChildren(input);
  input.focus();
  input.select();
}
