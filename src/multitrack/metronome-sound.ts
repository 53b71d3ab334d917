import type { SampleChannel } from '../audio/samples';
import type { App } from '../core/app';
import type { SessionDocument } from '../session/document';
import { withChanges } from '../session/edits/with-changes';
import { defaultMetronomeSound, metronomeBar, metronomeSounds } from '../session/metronome';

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

let made: { readonly key: string; readonly bar: SampleChannel[] } | undefined;

/** The bar of clicks that a session plays with, or null while its metronome is off. Made anew for another beat only. */
export function sessionClicks(app: App, session: SessionDocument): SampleChannel[] | null {
  const { metronome, sampleRate, tempo, beatsPerBar } = session.state;
  if (!metronome) return null;
  const sound = metronomeSoundOf(app, session);
  const key = [sampleRate, tempo, beatsPerBar, sound].join(':');
  if (made?.key !== key) made = { key, bar: metronomeBar({ sampleRate, tempo, beatsPerBar, sound }) };
  return made.bar;
}
