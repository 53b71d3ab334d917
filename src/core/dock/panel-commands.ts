import type { App } from '../app';
import type { Command } from '../command';
import { announce } from '../ui/toast';
import type { PanelDefinition } from './panel';

export const maximizePanel: Command = {
  id: 'window.maximize',
  label: 'Maximize Frame',
  run: ({ dock }) => dock?.toggleMaximize(),
};

/** The command that opens and closes a panel. The App creates one for every registered panel. */
export function panelCommand({ id, title, label, closable }: PanelDefinition): Command {
  return {
    id: `window.${id}`,
    label: label ?? title,
    checked: ({ dock }) => dock?.isOpen(id),
    run({ dock }) {
      if (!dock?.isVisible(id) || closable === false) return dock?.openPanel(id);
      const name = dock.titleOf(id);
      dock.closePanel(id);
      // For screen reader users who expected to move into the panel.
      announce(`${name} closed`);
    },
  };
}

/** The ids of all panel commands, sorted by label. */
export function panelCommandIds({ panels, commands }: App): string[] {
  const ids = [...panels.keys()].map((id) => `window.${id}`);
  return ids.sort((one, other) => commands.label(one).localeCompare(commands.label(other)));
}
