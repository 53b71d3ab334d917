import { type AudioDocument, activeAudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import type { Command, CommandArguments } from '../../core/command';
import type { PrefDefaults } from '../../core/pref-defaults';

type Handler = (document: AudioDocument, app: App, args?: CommandArguments) => unknown;

interface AudioCommand extends Omit<Command, 'enabled' | 'run'> {
  enabled?: Handler;
  run: Handler;
}

/** A command on the active audio document, off while there is none. */
export function audioCommand({ enabled, run, ...command }: AudioCommand): Command {
  const withDocument = (handler: Handler) => (app: App, args?: CommandArguments) => {
    const document = activeAudioDocument(app);
    return document && handler(document, app, args);
  };
  return { ...command, enabled: withDocument(enabled ?? (() => true)), run: withDocument(run) };
}

/** For commands that need a selection. */
export function hasSelection({ hasSelection }: { hasSelection: boolean }): boolean {
  return hasSelection;
}

/** For commands on whatever is open, audio or session. */
export function hasDocument({ active }: App): boolean {
  return active !== null;
}

type SwitchKey = {
  [Key in keyof PrefDefaults]: PrefDefaults[Key] extends boolean ? Key : never;
}[keyof PrefDefaults];

/** A check item that turns a setting on and off. */
export function switchCommand(id: string, label: string, key: SwitchKey, shortcut?: string): Command {
  return {
    id,
    label,
    shortcut,
    checked: (app) => app.prefs.get(key),
    run: (app) => app.prefs.toggle(key),
  };
}
