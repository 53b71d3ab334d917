/*
 * Builds a clickable keyboard once and then only updates it. `createBoard` keeps the elements of
 * its keys in two lists, and `refresh` goes through them to show the given state. The board holds
 * no state of its own: clicks are only reported to the callbacks, and the caller has to pass the
 * new state to `refresh`.
 */
import type { CommandRegistry } from '../../core/commands';
import { formatShortcut, isReservedShortcut, normalizeShortcut } from '../../core/shortcuts';
import { buildElement } from '../../core/ui/element';
import { editorKeyFor } from './categories';
import { keyboardLayout, type Modifier } from './keyboard-layout';
import { modifierLabel, withModifiers } from './modifiers';

export interface BoardState {
  readonly modifiers: ReadonlySet<Modifier>;
  /** The key whose details are shown. */
  readonly key: string | null;
  /** The keys of the selected command. */
  readonly shortcuts: readonly string[];
}

/** A virtual keyboard that shows the command of every key with the held modifiers. */
export function createBoard(
  commands: CommandRegistry,
  pressKey: (key: string) => void,
  pressModifier: (modifier: Modifier) => void,
) {
  const keys: { key: string; caption: string; el: HTMLElement; command: HTMLElement }[] = [];
  const modifiers: { modifier: Modifier; el: HTMLElement }[] = [];
  // Widths are passed to the style sheet as whole quarters of a key: 1.25 becomes 5.
  const widthProps = (width: number) => ({ style: { '--width': String(Math.round(width * 4)) } });
  const rows = keyboardLayout().map((row) =>
    buildElement(
      'div.board-row',
      row.map(({ key, modifier, caption, width }) => {
        if (modifier) {
          const el = buildElement(
            'button.board-key.modifier',
            {
              ...widthProps(width),
              type: 'button',
              title: `Show the shortcuts that use ${modifierLabel([modifier])}`,
              onclick: () => pressModifier(modifier),
            },
            caption,
          );
          modifiers.push({ modifier, el });
          return el;
        }
        // A place with neither a key nor a modifier only fills space, and `refresh` never touches
        // it.
        if (!key) return buildElement('span.board-gap', widthProps(width), caption);
        const command = buildElement('span.command');
        // The caption counts as long above six characters per unit of width, so a key of width 1.5
        // has room for nine.
        const el = buildElement(
          'button.board-key',
          { ...widthProps(width), type: 'button', onclick: () => pressKey(key) },
          buildElement('span', { class: caption.length > 6 * width ? 'long' : null }, caption),
          command,
        );
        keys.push({ key, caption, el, command });
        return el;
      }),
    ),
  );
  const el = buildElement('div.board', { role: 'group', 'aria-label': 'Keyboard' }, rows);

  function refresh({ modifiers: held, key: chosen, shortcuts }: BoardState): void {
    // Both sides of the later comparison are normalized, so differently written forms of a
    // shortcut still match.
    const own = new Set(shortcuts.map((shortcut) => normalizeShortcut(shortcut)));
    for (const { modifier, el: button } of modifiers) {
      button.setAttribute('aria-pressed', String(held.has(modifier)));
    }
    for (const { key, caption, el: button, command } of keys) {
      const shortcut = withModifiers(key, held);
      const id = commands.commandFor(shortcut);
      // A command takes precedence over an editor key, so a key is never marked as both.
      const editorKey = id ? undefined : editorKeyFor(shortcut);
      const reserved = isReservedShortcut(shortcut);
      // Removes the dots of commands that open a dialog, as in `Keyboard Shortcuts...`.
      const label = id ? commands.label(id).replace(/\.\.\.$/, '') : editorKey?.label;
      const action = editorKey ? `${editorKey.label} (${editorKey.panel})` : (label ?? 'not assigned');
      command.textContent = label ?? '';
      button.classList.toggle('application', Boolean(id));
      button.classList.toggle('editor', Boolean(editorKey));
      button.classList.toggle('reserved', reserved);
      button.classList.toggle('chosen', key === chosen);
      button.classList.toggle('own', own.has(normalizeShortcut(shortcut)));
      // The tooltip also names the panel of an editor key and says if the browser keeps the
      // shortcut.
      button.title = `${formatShortcut(shortcut)}: ${action}${reserved ? '. The browser keeps this key.' : ''}`;
      const shown = label ? `${caption} ${label}` : `${caption}, not assigned`;
      button.setAttribute('aria-label', `${shown}, ${formatShortcut(shortcut)}`);
    }
  }
  return { el, refresh };
}

/**
 * Finds the key as the layout writes it by its normalized form, since `chosen` is compared with
 * the layout's own spelling.
 */
const boardKeys = new Map(
  keyboardLayout()
    .flat()
    .flatMap(({ key }) => (key ? [[normalizeShortcut(key), key]] : [])),
);

/** The key of the virtual keyboard for a shortcut. */
export function boardKeyOf(shortcut: string | undefined): string | null {
  if (!shortcut) return null;
  // Takes the part after the last separator. A plus sign at the very end is the key itself:
  // `ctrl+shift+a` gives `a`, and `ctrl++` gives `+`.
  const key = normalizeShortcut(shortcut)
    .split(/\+(?!$)/)
    .at(-1)!;
  // Null for a key that the board doesn't have.
  return boardKeys.get(key) ?? null;
}
