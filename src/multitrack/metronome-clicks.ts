import type { SampleChannel } from '../audio/samples';
import type { App } from '../core/app';
import type { SessionDocument } from '../session/document';
import { metronomeBar } from '../session/metronome';
import { metronomeSoundOf } from './metronome-sound';

let cached: { readonly key: string; readonly bar: SampleChannel[] } | undefined;

/**
 * Returns a bar of metronome clicks, or null while the metronome is off. Cached until the tempo, the time signature or
 * the sound changes.
 */
export function metronomeClicks(app: App, session: SessionDocument): SampleChannel[] | null {
  const { metronome, sampleRate, tempo, beatsPerBar } = session.state;
  if (!metronome) return null;
  const sound = metronomeSoundOf(app, session);
  const key = [sampleRate, tempo, beatsPerBar, sound].join(':');
  if (cached?.key !== key) cached = { key, bar: metronomeBar({ sampleRate, tempo, beatsPerBar, sound }) };
  return cached.bar;
}
