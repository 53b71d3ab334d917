import type { SampleChannel } from '../audio/samples';
import type { App } from '../core/app';
import type { SessionDocument } from '../session/document';
import { metronomeBar } from '../session/metronome';
import { metronomeSoundOf } from './metronome-sound';

let cached: { readonly key: string; readonly bar: SampleChannel[] } | undefined;

/** The bar of clicks that a session plays with, or null while its metronome is off. Made anew for another beat only. */
export function metronomeClicks(app: App, session: SessionDocument): SampleChannel[] | null {
  const { metronome, sampleRate, tempo, beatsPerBar } = session.state;
  if (!metronome) return null;
  const sound = metronomeSoundOf(app, session);
  const key = [sampleRate, tempo, beatsPerBar, sound].join(':');
  if (cached?.key !== key) cached = { key, bar: metronomeBar({ sampleRate, tempo, beatsPerBar, sound }) };
  return cached.bar;
}
