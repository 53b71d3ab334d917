import { buildButton } from './button';
import { buildElement } from './element';
import { isComposing } from './text-keys';
import './name-entry.css';

export interface NameEntryOptions {
  /** Such as "Preset name:". */
  label: string;
  value: string;
  /** Gets the text as typed. What it throws is shown, and the entry stays open. */
  onSave(name: string): void;
  /** Gets the focus when the entry closes. */
  returnFocus?: HTMLElement;
}

/**
 * Asks for a name in a place of its own, without another dialog. Fills the container, and empties and hides it again.
 * The returned function closes the entry and leaves the focus where it is.
 */
export function openNameEntry(
  container: HTMLElement,
  { label, value, onSave, returnFocus }: NameEntryOptions,
): () => void {
  const input = buildElement('input', {
    type: 'text',
    value,
    autocomplete: 'off',
    'aria-label': label.replace(/:$/, ''),
  });
  const error = buildElement('div.dialog-error', { role: 'alert' });
  const close = () => {
    if (!entry.isConnected) return;
    container.hidden = true;
    entry.remove();
  };
  const cancel = () => {
    close();
    returnFocus?.focus({ preventScroll: true });
  };
  const save = () => {
    try {
      onSave(input.value);
    } catch (failure) {
      error.textContent = (failure as Error).message;
      input.focus();
      return;
    }
    cancel();
  };
  const entry = buildElement(
    'div.name-entry',
    {
      dataset: { ownKeys: '' },
      onkeydown(event: KeyboardEvent) {
        if (isComposing(event)) return;
        if (event.key === 'Escape') cancel();
        else if (event.key === 'Enter' && event.target === input) save();
        else return;
        event.preventDefault();
        event.stopPropagation();
      },
    },
    buildElement('span', { 'aria-hidden': 'true' }, label),
    input,
    buildButton('Save', save),
    buildButton('Cancel', cancel),
    error,
  );
  container.replaceChildren(entry);
  container.hidden = false;
  input.focus();
  input.select();
  return close;
}
