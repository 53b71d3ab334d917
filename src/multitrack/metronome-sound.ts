import type { App } from '../core/app';
import type { SessionDocument } from '../session/document';
import { withChanges } from '../session/edits/with-changes';
import { defaultMetronomeSound, metronomeSounds } from '../session/metronome-sounds';

/** The session's sound or, until it has one, that of the settings. */
export function metronomeSoundOf({ prefs }: App, { state }: SessionDocument): string {
  const wanted = state.metronomeSound ?? prefs.get('metronomeSound');
  return metronomeSounds.find(({ id }) => id === wanted)?.id ?? defaultMetronomeSound;
}

/** Nothing to undo. New sessions begin with the sound that was chosen last. */
export function setMetronomeSound({ prefs }: App, session: SessionDocument, metronomeSound: string): void {
  session.amendView((state) => withChanges(state, { metronomeSound }));
  prefs.set('metronomeSound', metronomeSound);
}

/** The command that chooses a sound. */
export function metronomeSoundCommand(sound: string): string {
  return `mt.metronomeSound${sound[0].toUpperCase()}${sound.slice(1)}`;
}
