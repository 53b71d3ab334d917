import type { App } from '../app';
import {
  type ButtonEntry,
  type CommandButtonOptions,
  commandButtonRow,
  holdToRepeat,
  refreshCommandButtons,
  setPressed,
} from './command-buttons';
import './transport-buttons.css';

/** In bar order. */
export const transportButtons: readonly ButtonEntry[] = [
  ['transport.stop', 'transport-stop', 'Stop'],
  ['transport.play', 'transport-play', 'Play', 'transport.toggle'],
  ['transport.pause', 'transport-pause', 'Pause'],
  ['transport.previous', 'transport-start', 'Move Playhead to Previous'],
  ['transport.rewind', 'transport-rewind', 'Rewind'],
  ['transport.forward', 'transport-forward', 'Fast Forward'],
  ['transport.next', 'transport-end', 'Move Playhead to Next'],
  ['transport.record', 'transport-record', 'Record', 'transport.record'],
  ['transport.loop', 'transport-loop', 'Loop Playback'],
  ['transport.skipSelection', 'transport-skip-selection', 'Skip Selection'],
];

/** The transport's buttons with their states, for the editor's bar and for the Transport panel. */
export function transportButtonBar(app: App, look?: CommandButtonOptions) {
  const { list } = commandButtonRow(app, transportButtons, look);
  const [play, rewind, forward, record] = ['play', 'rewind', 'forward', 'record'].map(
    (action) => list.find(({ dataset }) => dataset.command === `transport.${action}`)!,
  );
  record.classList.add('record-button');
  holdToRepeat(app, rewind, 'transport.rewind');
  holdToRepeat(app, forward, 'transport.forward');
  return {
    list,
    update() {
      refreshCommandButtons(app, list);
      setPressed(play, app.transport.plays(app.active));
      setPressed(record, Boolean(app.recording));
    },
  };
}

declare module '../services' {
  interface AppServices {
    /** True while audio is being recorded, into whatever document. */
    recording?: boolean;
  }
}
