import { isApplePlatform } from '../shortcuts';

/** Keys that a text field handles itself while Control or Command is held. */
const textEditingKeys = new Set([
  ...['a', 'c', 'x', 'v', 'Home', 'End', 'Backspace', 'Delete'],
  ...['ArrowLeft', 'ArrowRight', 'ArrowUp', 'ArrowDown'],
]);

const undoKeys = new Set(['z', 'y']);

export function isTextField(target: Element | null): target is HTMLElement {
  if (target instanceof HTMLInputElement) {
    return !['checkbox', 'radio', 'range', 'button'].includes(target.type);
  }
  return (
    target instanceof HTMLTextAreaElement ||
    target instanceof HTMLSelectElement ||
    (target instanceof HTMLElement && target.isContentEditable)
  );
}

/**
 * Whether a key press belongs to an input method (IME), as for typing Japanese: Enter accepts the word then, and Escape
 * cancels it. Safari ends the composition before the key event, and only sets the key code 229.
 */
export function isComposing({ isComposing, keyCode }: KeyboardEvent): boolean {
  return isComposing || keyCode === 229;
}

/** Whether a text field handles a key press, because it types or moves the caret. Undo is left to the commands. */
export function isTypingKey(event: KeyboardEvent): boolean {
  if (/^F\d+$/.test(event.key)) return false;
  if (!event.ctrlKey && !event.metaKey) return !event.altKey || altTypesCharacter(event);
  // Windows reports AltGr, which many layouts need for brackets and signs, as Control with Alt.
  if (event.getModifierState('AltGraph')) return true;
  return textEditingKeys.has(normalizedKey(event));
}

/**
 * Stops the propagation of key presses that a text field handles, for fields within an element with keys of its own.
 * Other shortcuts, such as Save, still run commands. Undo reverts the typing.
 */
export function stopTypingKeys(event: KeyboardEvent): void {
  if (isTypingKey(event) || undoKeys.has(normalizedKey(event))) event.stopPropagation();
}

/** Option types characters on Apple devices, and so does Alt with the numeric keypad on others. */
function altTypesCharacter({ key, code }: KeyboardEvent): boolean {
  return key.length > 1 || code.startsWith('Numpad') || isApplePlatform();
}

function normalizedKey({ key }: KeyboardEvent): string {
  return key.length === 1 ? key.toLowerCase() : key;
}
