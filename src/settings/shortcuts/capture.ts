import { hasKeyName, modifierKeys, shortcutFromEvent } from '../../core/shortcuts';

/**
 * Captures the next key press in the window before all other listeners, and passes its shortcut to `onCapture`: null
 * for Escape alone, and an empty string for a key without a name. Returns a function that stops waiting.
 */
export function captureShortcut(onCapture: (shortcut: string | null) => void): () => void {
  const stop = () => removeEventListener('keydown', onKeyDown, true);
  const onKeyDown = (event: KeyboardEvent) => {
    if (modifierKeys.has(event.key)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    stop();
    const shortcut = shortcutFromEvent(event);
    onCapture(shortcut === 'escape' ? null : hasKeyName(event) ? shortcut : '');
  };
  addEventListener('keydown', onKeyDown, true);
  return stop;
}
