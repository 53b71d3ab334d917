import { type Command, UserError } from './command';

/** Commands that run the last repeatable command again. */
export const repeatCommands: Command[] = [
  repeatCommand('edit.repeat', 'Repeat Previous Command', false),
  repeatCommand('edit.repeatNoDialog', 'Repeat Previous Command Without Dialog', true),
  {
    id: 'fx.applyLast',
    label: ({ commands, lastCommand }) =>
      lastCommand ? `Repeat ${commands.label(lastCommand.id)}` : 'Repeat Last Effect',
    enabled: (app) => app.lastCommand,
    run: (app) => app.commands.run('edit.repeatNoDialog'),
  },
];

/** `repeat` tells the command to skip its dialog. */
function repeatCommand(id: string, label: string, repeat: boolean): Command {
  return {
    id,
    label,
    afterEdits: true,
    enabled: (app) => app.lastCommand,
    run({ commands, lastCommand }) {
      if (!lastCommand) return;
      const { id } = lastCommand;
      const args = { ...lastCommand.args, repeat };
      if (commands.isEnabled(id, args)) return commands.run(id, args);
      const name = commands.label(id).replace(/\.\.\.$/, '');
      throw new UserError(`${name} is not available for the current file or selection.`);
    },
  };
}
