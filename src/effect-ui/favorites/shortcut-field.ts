/*
 * Builds a read-only input that turns key presses into a shortcut, with a note for conflicts. The
 * accepted shortcut is kept in a local variable, and nothing is saved here: the caller places the
 * row and reads the result with get.
 */
import type { App } from '../../core/app';
import { commandDisplayLabel } from '../../core/command-labels';
import { formatShortcut, hasKeyName, modifierKeys, shortcutFromEvent } from '../../core/shortcuts';
import { buildElement } from '../../core/ui/element';

/** The id of a favorite's command, which exists while it has a shortcut. */
export function favoriteCommand(id: string): string {
  return `fav.run.${id}`;
}

/** A field that captures a shortcut for a favorite. Rejects those of other commands. */
export function favoriteShortcutField({ commands }: App, shortcut: string, favoriteId = '') {
  let value = shortcut;
  const note = buildElement('span.note', { role: 'status' });
  const field = buildElement('input', {
    type: 'text',
    readOnly: true,
    placeholder: 'Press keys',
    'aria-label': 'Keyboard shortcut. Press a key combination; Backspace clears.',
    value: formatShortcut(shortcut),
  });
  field.addEventListener('keydown', (event) => {
    // These keys keep their normal function, so that the keyboard can still leave the field or
    // confirm a dialog.
    if (['Tab', 'Escape', 'Enter'].includes(event.key) || modifierKeys.has(event.key) || !hasKeyName(event))
      return;
    event.preventDefault();
    event.stopPropagation();
    note.textContent = '';
    if (event.key === 'Backspace' || event.key === 'Delete') value = '';
    else {
      // The lookahead keeps a final plus as a key: "ctrl++" splits into "ctrl" and "+". Modifiers
      // and single characters are capitalized, so "ctrl+s" becomes "Ctrl+S", while longer key
      // names stay unchanged.
      const pressed = shortcutFromEvent(event)
        .split(/\+(?!$)/)
        .map((part, i, parts) => (i < parts.length - 1 || part.length === 1 ? capitalize(part) : part))
        .join('+');
      const owner = commands.commandFor(pressed);
      // The favorite's own shortcut can be pressed again. On a conflict the previous value stays.
      if (owner && owner !== favoriteCommand(favoriteId)) {
        note.textContent = `${formatShortcut(pressed)} is used by ${commandDisplayLabel(owner, commands.label(owner))}.`;
        return;
      }
      value = pressed;
    }
    field.value = formatShortcut(value);
  });
  /** For `buildFields`. */
  const row = ['Shortcut:', field, note] as const;
  return { row, get: () => value };
}

function capitalize(word: string): string {
  return word[0].toUpperCase() + word.slice(1);
}
