import type { App } from '../app';
import {
  type ButtonEntry,
  type CommandButtonOptions,
  commandButtonRow,
  refreshCommandButtons,
  repeatWhileHeld,
  setPressed,
} from './command-buttons';
import './transport-buttons.css';

/** In the order of the transport bar. */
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

/** The transport buttons, for the transport bar and the Transport panel. `update` refreshes their states. */
export function transportButtonBar(app: App, look?: CommandButtonOptions) {
  const { list } = commandButtonRow(app, transportButtons, look);
  const [play, rewind, forward, record] = ['play', 'rewind', 'forward', 'record'].map(
    (action) => list.find(({ dataset }) => dataset.command === `transport.${action}`)!,
  );
  record.classList.add('record-button');
  record.addEventListener('click', ignoreSecondClick, true);
  repeatWhileHeld(app, rewind, 'transport.rewind');
  repeatWhileHeld(app, forward, 'transport.forward');
  return {
    list,
    update() {
      refreshCommandButtons(app, list);
      setPressed(play, app.transport.plays(app.active));
      setPressed(record, Boolean(app.recording));
    },
  };
}

/** The second click of a double-click would end the recording that the first has started, or the other way round. */
function ignoreSecondClick(event: MouseEvent): void {
  if (event.detail === 2) event.stopImmediatePropagation();
}

declare module '../services' {
  interface AppServices {
    /** Whether audio is being recorded into any document. */
    recording?: boolean;
  }
}
