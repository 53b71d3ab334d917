import type { Command } from './command';
import type { BooleanPref } from './prefs';

/** A check item that turns a setting on and off. */
export function switchCommand(id: string, label: string, key: BooleanPref): Command {
  return {
    id,
    label,
    checked: (app) => app.prefs.get(key),
    run: (app) => app.prefs.toggle(key),
  };
}

/** The same for a setting that is mostly switched by its key, and therefore says how it stands now. */
export function switchWithStatus(id: string, label: string, key: BooleanPref): Command {
  return {
    ...switchCommand(id, label, key),
    run(app) {
      app.prefs.toggle(key);
      app.setStatus(`${label}: ${app.prefs.get(key) ? 'on' : 'off'}`);
    },
  };
}

/** Whether an editor keeps the playhead centred while it plays, or turns pages. */
export function scrollModeCommand(id: string, key: 'scrollWave' | 'scrollMulti', editor: string): Command {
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
