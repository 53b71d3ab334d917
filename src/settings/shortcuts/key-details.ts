import { commandDisplayLabel } from '../../core/command-labels';
import type { CommandRegistry } from '../../core/commands';
import { formatShortcut, isReservedShortcut } from '../../core/shortcuts';
import { buildElement } from '../../core/ui/element';
import { editorKeyFor } from './categories';
import { modifierLabel, modifierLayers, withModifiers } from './modifiers';

/** A list of the commands of a key, one for each combination of modifiers. */
export function createKeyDetails(commands: CommandRegistry, reveal: (id: string) => void) {
  const el = buildElement('section.key-details');

  function refresh(key: string | null, selected: string | null): void {
    const heading = buildElement('h3', key ? `Key: ${formatShortcut(key)}` : 'Key');
    if (!key) {
      el.replaceChildren(
        heading,
        buildElement('p.note', 'Click a key on the keyboard to see everything it does.'),
      );
      return;
    }
    const head = buildElement('div.key-row.heading', buildElement('span', 'Modifiers'), 'Command');
    const rows = modifierLayers().map((modifiers) => {
      const shortcut = withModifiers(key, modifiers);
      const id = commands.commandFor(shortcut);
      return buildElement(
        'button.key-row',
        {
          type: 'button',
          disabled: !id,
          title: id && 'Show this command in the list',
          'aria-pressed': String(id !== undefined && id === selected),
          onclick: () => id && reveal(id),
        },
        buildElement('span', modifierLabel(modifiers)),
        buildElement(
          'span.label',
          id ? commandDisplayLabel(id, commands.label(id)) : describeUnassigned(shortcut),
        ),
      );
    });
    el.replaceChildren(heading, head, ...rows);
  }
  return { el, refresh };
}

function describeUnassigned(shortcut: string): string {
  const editorKey = editorKeyFor(shortcut);
  if (editorKey) return `${editorKey.label} (${editorKey.panel})`;
  return isReservedShortcut(shortcut) ? 'Kept by the browser' : '—';
}
