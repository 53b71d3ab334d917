import { buildButton } from './button';
import { buildElement } from './element';
import { isComposing } from './text-keys';
import './name-entry.css';

export interface NameEntryOptions {
  /** Such as "Preset name:". */
  label: string;
  value: string;
  /** Called with the text as typed. If it throws, the message is shown and the entry stays open. */
  onSave(name: string): void;
  /** The element that gets the focus when the entry closes. */
  returnFocus?: HTMLElement;
}

/**
 * Shows a text field for a name within a container, without another dialog. The container is emptied and hidden
 * afterwards. Returns a function that closes the entry without moving the focus.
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
