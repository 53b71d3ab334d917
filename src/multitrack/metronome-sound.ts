import type { App } from '../core/app';
import type { SessionDocument } from '../session/document';
import { withChanges } from '../session/edits/with-changes';
import { defaultMetronomeSound, metronomeSounds } from '../session/metronome-sounds';

/** Returns the metronome sound of the session. Default: the one from the settings. */
export function metronomeSoundOf({ prefs }: App, { state }: SessionDocument): string {
  const preferred = state.metronomeSound ?? prefs.get('metronomeSound');
  return metronomeSounds.find(({ id }) => id === preferred)?.id ?? defaultMetronomeSound;
}

/** Sets the metronome sound without an undo step. New sessions use the same sound. */
export function setMetronomeSound({ prefs }: App, session: SessionDocument, metronomeSound: string): void {
  session.amendView((state) => withChanges(state, { metronomeSound }));
  prefs.set('metronomeSound', metronomeSound);
}

/** Returns the id of the command that selects a sound. */
export function metronomeSoundCommand(sound: string): string {
  return `mt.metronomeSound${sound[0].toUpperCase()}${sound.slice(1)}`;
}
