import type { App } from './app';
import type { Command } from './command';
import { activeSession } from './session';
import type { MenuItem } from './ui/menu-items';
import { neighbourTimeFormat, timeFormats } from './ui/time-format';

export const timeFormatCommands: Command[] = [
  timeFormatCommand('view.nextTimeFormat', 'Next Time Display Format', 1),
  timeFormatCommand('view.previousTimeFormat', 'Previous Time Display Format', -1),
  {
    id: 'view.editFrameRate',
    label: 'Edit Custom Frame Rate...',
    run: ({ commands }) => commands.run('edit.preferences', { category: 'time' }),
  },
  {
    id: 'view.editTempo',
    label: 'Edit Tempo...',
    run(app) {
      if (activeSession(app)) return app.commands.run('mt.sessionProperties');
      return app.commands.run('edit.preferences', { category: 'time' });
    },
  },
];

/** The menu items of all time formats, and the commands for the frame rate and the tempo that they use. */
export function timeFormatMenuItems({ commands, prefs }: App): MenuItem[] {
  return [
    ...timeFormats.map(({ id, label }) => ({
      type: 'cmd' as const,
      label: id === 'frames' ? `Custom (${prefs.get('customFps')} fps)` : label,
      checked: prefs.get('timeFormat') === id,
      run: () => prefs.set('timeFormat', id),
    })),
    { type: 'sep' },
    ...['view.editFrameRate', 'view.editTempo'].map((id) => ({
      type: 'cmd' as const,
      id,
      label: commands.label(id),
    })),
  ];
}

function timeFormatCommand(id: string, label: string, step: 1 | -1): Command {
  return {
    id,
    label,
    run(app) {
      const format = neighbourTimeFormat(app.prefs.get('timeFormat'), step);
      app.prefs.set('timeFormat', format.id);
      app.setStatus(`Time display: ${format.label}`);
    },
  };
}
