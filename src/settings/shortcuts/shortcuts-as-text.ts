import { commandDisplayLabel } from '../../core/command-labels';
import type { CommandRegistry } from '../../core/commands';
import { formatShortcut } from '../../core/shortcuts';
import { commandCategory, groupByCategory } from './categories';

/** Lists all commands with shortcuts by category, for printing. */
export function shortcutsAsText(commands: CommandRegistry): string {
  const lines = [...commands.commands.keys()]
    .filter((id) => commands.keysFor(id).length > 0)
    .map((id) => {
      const keys = commands.keysFor(id).map((key) => formatShortcut(key));
      return {
        category: commandCategory(id),
        text: `${commandDisplayLabel(id, commands.label(id))}\t${keys.join(', ')}`,
      };
    })
    .sort((a, b) => a.category.localeCompare(b.category) || a.text.localeCompare(b.text));
  const categories = groupByCategory(lines);
  return [...categories]
    .map(([category, entries]) => [category, ...entries.map(({ text }) => `  ${text}`)].join('\n'))
    .join('\n\n');
}
