import type { SampleChannel } from '../audio/samples';
import type { App } from '../core/app';
import type { SessionDocument } from '../session/document';
import { metronomeBar } from '../session/metronome';

let made: { readonly key: string; readonly bar: SampleChannel[] } | undefined;

/** The bar of clicks that a session plays with, or null while its metronome is off. Made anew for another beat only. */
export function sessionClicks({ prefs }: App, { state }: SessionDocument): SampleChannel[] | null {
  if (!state.metronome) return null;
  const { sampleRate, tempo, beatsPerBar } = state;
  const sound = state.metronomeSound ?? prefs.get('metronomeSound');
  const key = [sampleRate, tempo, beatsPerBar, sound].join(':');
  if (made?.key !== key) made = { key, bar: metronomeBar({ sampleRate, tempo, beatsPerBar, sound }) };
  return made.bar;
}
