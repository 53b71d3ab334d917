import { hasKeyName, loneKeys, shortcutFromEvent } from '../../core/shortcuts';

/**
 * Takes the next key press anywhere in the window, ahead of everything else, and hands over its shortcut: null for
 * Escape alone, and none for a key without a name. Answers how to stop waiting.
 */
export function captureShortcut(onCapture: (shortcut: string | null) => void): () => void {
  const stop = () => removeEventListener('keydown', onKeyDown, true);
  const onKeyDown = (event: KeyboardEvent) => {
    if (loneKeys.has(event.key)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    stop();
    const shortcut = shortcutFromEvent(event);
    onCapture(shortcut === 'escape' ? null : hasKeyName(event) ? shortcut : '');
  };
  addEventListener('keydown', onKeyDown, true);
  return stop;
}
