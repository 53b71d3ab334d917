import type { Command } from './command';
import type { BooleanPref } from './prefs';

/** A command that toggles a setting. Menus show it with a check mark. */
export function switchCommand(id: string, label: string, key: BooleanPref): Command {
  return {
    id,
    label,
    checked: (app) => app.prefs.get(key),
    run: (app) => app.prefs.toggle(key),
  };
}

/**
 * Like `switchCommand`, but shows the new state in the status bar, for settings that are mostly toggled by a shortcut.
 */
export function switchWithStatus(id: string, label: string, key: BooleanPref): Command {
  return {
    ...switchCommand(id, label, key),
    run(app) {
      app.prefs.toggle(key);
      app.setStatus(`${label}: ${app.prefs.get(key) ? 'on' : 'off'}`);
    },
  };
}

/** A command that toggles how an editor scrolls during playback: with a centred playhead, or by pages. */
export function scrollModeCommand(id: string, key: 'scrollWave' | 'scrollMulti', editor: string): Command {
  return {
    id,
    label: `Center Playhead While Scrolling (${editor})`,
    checked: ({ prefs }) => prefs.get(key) === 'center',
    run(app) {
      const centered = app.prefs.get(key) !== 'center';
      app.prefs.set(key, centered ? 'center' : 'page');
      app.setStatus(
        `${editor} editor scrolls ${centered ? 'with the playhead centred' : 'a page at a time'}`,
      );
    },
  };
}
