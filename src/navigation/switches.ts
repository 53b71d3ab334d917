import type { Command } from '../core/command';
import { orderedWorkspaceNames } from '../core/dock/workspace-places';

export const switchCommands: Command[] = [
  settingSwitch('ReturnToStart', 'returnToStart', 'Return Playhead to Start on Stop'),
  settingSwitch('StopAtSelectionEnd', 'stopAtSelectionEnd', 'Stop Playback at Selection End'),
  settingSwitch('SyncFiles', 'syncFiles', 'Keep Playhead, Selection and Zoom in Sync Across Files'),
  settingSwitch('ScrubAudio', 'scrubAudio', 'Play Audio While Scrubbing'),
  scrollSwitch('prefs.toggleScrollWave', 'scrollWave', 'Waveform'),
  ...[1, 2, 3, 4, 5, 6, 7, 8, 9].map(workspaceCommand),
];

/** A switch that is mostly worked by its key, and therefore says how it stands now. */
export function settingSwitch(name: string, key: string, label: string): Command {
  return {
    id: `prefs.toggle${name}`,
    label,
    checked: ({ prefs }) => prefs.get(key),
    run(app) {
      app.prefs.toggle(key);
      app.setStatus(`${label}: ${app.prefs.get(key) ? 'on' : 'off'}`);
    },
  };
}

export function scrollSwitch(id: string, key: 'scrollWave' | 'scrollMulti', editor: string): Command {
  return {
    id,
    label: `Center Playhead While Scrolling (${editor})`,
    checked: ({ prefs }) => prefs.get(key) === 'center',
    run(app) {
      const centred = app.prefs.get(key) !== 'center';
      app.prefs.set(key, centred ? 'center' : 'page');
      app.setStatus(`${editor} editor scrolls ${centred ? 'with the playhead centred' : 'a page at a time'}`);
    },
  };
}

function workspaceCommand(number: number): Command {
  return {
    id: `workspace.select${number}`,
    label(app) {
      const name = orderedWorkspaceNames(app)[number - 1];
      return name ? `Workspace ${number}: ${name}` : `Workspace ${number}`;
    },
    enabled: (app) => app.layoutMode === 'desktop' && orderedWorkspaceNames(app)[number - 1],
    checked: (app) => orderedWorkspaceNames(app)[number - 1] === app.prefs.get('workspace'),
    run: (app) => app.setWorkspace(orderedWorkspaceNames(app)[number - 1]),
  };
}
