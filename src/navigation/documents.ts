import { audioCommand } from '../audio/audio-command';
import type { App } from '../core/app';
import type { Command } from '../core/command';
import { isRecord } from '../core/prefs';

export const documentCommands: Command[] = [
  neighbourCommand('file.nextDocument', 'Switch to Next File', 1),
  neighbourCommand('file.previousDocument', 'Switch to Previous File', -1),
  recentCommand('file.openRecentFile', 'Open Most Recent File', (name) => !isSessionName(name)),
  recentCommand('file.openRecentSession', 'Open Most Recent Session', isSessionName),
  audioCommand({
    id: 'marker.addPoint',
    label: 'Add Point Marker',
    run: (_, { currentView }) => currentView?.addMarker?.({ range: false }),
  }),
];

/** All around the open documents. */
function neighbourCommand(id: string, label: string, step: 1 | -1): Command {
  return {
    id,
    label,
    enabled: ({ documents }) => documents.length > 1,
    run(app) {
      const { documents, active } = app;
      app.activate(documents.at((documents.indexOf(active!) + step) % documents.length)!);
    },
  };
}

function recentCommand(id: string, label: string, isMeant: (name: string) => boolean): Command {
  const find = ({ prefs }: App) =>
    prefs
      .get('recent')
      .map((entry) => (isRecord(entry) && typeof entry.name === 'string' ? entry.name : ''))
      .find((name) => name && isMeant(name));
  return {
    id,
    label,
    enabled: find,
    run(app) {
      const name = find(app);
      const item = app
        .recentMenuItems?.()
        .find((item) => item.type === 'cmd' && item.label === name && item.run);
      return item?.type === 'cmd' && item.run?.(app);
    },
  };
}

function isSessionName(name: string): boolean {
  return /\.(qvsx|session\.json)$/i.test(name);
}
