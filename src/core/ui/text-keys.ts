import { isApplePlatform } from '../shortcuts';

/** What a text field does by itself while Control or Command is held. */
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
 * Whether a key press is for whatever puts a word together, as people type Japanese: Enter takes the word then, and Escape
 * gives it up. Safari ends the word first, and tells by the key code alone.
 */
export function isComposing({ isComposing, keyCode }: KeyboardEvent): boolean {
  return isComposing || keyCode === 229;
}

/** Whether a key press types or moves in the text. Undo is left to the commands. */
export function isTypingKey(event: KeyboardEvent): boolean {
  if (/^F\d+$/.test(event.key)) return false;
  if (!event.ctrlKey && !event.metaKey) return !event.altKey || altTypes(event);
  // Windows reports AltGr, which many layouts need for brackets and signs, as Control with Alt.
  if (event.getModifierState('AltGraph')) return true;
  return textEditingKeys.has(plainKey(event));
}

/**
 * For a field within something that has keys of its own: keeps to the field what belongs to typing, and lets pass
 * what runs commands, such as Save. Undo takes back what was typed.
 */
export function stopTypingKeys(event: KeyboardEvent): void {
  if (isTypingKey(event) || undoKeys.has(plainKey(event))) event.stopPropagation();
}

/** Option types letters on Apple devices, and Alt does with the number block on others. */
function altTypes({ key, code }: KeyboardEvent): boolean {
  return key.length > 1 || code.startsWith('Numpad') || isApplePlatform();
}

function plainKey({ key }: KeyboardEvent): string {
  return key.length === 1 ? key.toLowerCase() : key;
}
