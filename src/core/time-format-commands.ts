import type { App } from './app';
import type { Command } from './command';
import type { MenuItem } from './ui/menu-items';
import { neighbourTimeFormat, timeFormats } from './ui/time-format';

export const timeFormatCommands: Command[] = [
  timeFormatCommand('view.nextTimeFormat', 'Next Time Display Format', 1),
  timeFormatCommand('view.previousTimeFormat', 'Previous Time Display Format', -1),
];

/** One item a time format, checked for the one in use. */
export function timeFormatMenuItems({ prefs }: App): MenuItem[] {
  return timeFormats.map(({ id, label }) => ({
    type: 'cmd',
    label: id === 'frames' ? `Custom (${prefs.get('customFps')} fps)` : label,
    checked: prefs.get('timeFormat') === id,
    run: () => prefs.set('timeFormat', id),
  }));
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
