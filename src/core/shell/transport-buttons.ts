import type { App } from '../app';
import {
  type ButtonEntry,
  commandButton,
  holdToRepeat,
  refreshCommandButtons,
  setPressed,
} from './command-buttons';
import './transport-buttons.css';

/** In bar order. */
export const transportButtons: readonly ButtonEntry[] = [
  ['transport.stop', 'transport-stop', 'Stop'],
  ['transport.play', 'transport-play', 'Play (Space)'],
  ['transport.pause', 'transport-pause', 'Pause'],
  ['transport.previous', 'transport-start', 'Move Playhead to Previous'],
  ['transport.rewind', 'transport-rewind', 'Rewind'],
  ['transport.forward', 'transport-forward', 'Fast Forward'],
  ['transport.next', 'transport-end', 'Move Playhead to Next'],
  ['transport.record', 'transport-record', 'Record (Shift+Space)'],
  ['transport.loop', 'transport-loop', 'Loop Playback'],
  ['transport.skipSelection', 'transport-skip-selection', 'Skip Selection'],
];

/** The transport's buttons with their states, for the editor's bar and for the Transport panel. */
export function transportButtonBar(app: App, { size = 16, className = '' } = {}) {
  const list = transportButtons.map(([command, icon, label]) => {
    const record = command === 'transport.record' ? 'record-button' : '';
    return commandButton(app, command, icon, label, { size, className: `${className} ${record}`.trim() });
  });
  const byCommand = new Map(list.map((button) => [button.dataset.command!, button]));
  for (const command of ['transport.rewind', 'transport.forward']) {
    holdToRepeat(app, byCommand.get(command)!, command);
  }
  return {
    list,
    byCommand,
    update() {
      setPressed(byCommand.get('transport.play')!, app.transport.plays(app.active));
      setPressed(byCommand.get('transport.record')!, Boolean(app.recording));
      setPressed(byCommand.get('transport.loop')!, app.loop);
      setPressed(byCommand.get('transport.skipSelection')!, app.prefs.get('skipSelection'));
      refreshCommandButtons(app, list, { pressed: false });
    },
  };
}

declare module '../services' {
  interface AppServices {
    /** True while audio is being recorded, into whatever document. */
    recording?: boolean;
  }
}
