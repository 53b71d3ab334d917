import type { App } from '../../core/app';
import { displayLocation } from '../../core/storage-place';
import { timeFormats } from '../../core/ui/time-format';
import { bitDepthText } from '../../panels/audio-facts';
import { buildPropertySection } from '../../panels/property-sections';
import type { SessionDocument } from '../../session/document';
import { metronomeSounds } from '../../session/metronome-sounds';
import { metronomeSoundCommand, metronomeSoundOf } from '../metronome-sound';
import { buttonRow, checkRow, choiceRow } from './controls';

/** The sections for the session, its metronome and the time display. */
export function sessionSections(app: App, session: SessionDocument): HTMLElement[] {
  const { commands, prefs } = app;
  const { state, name, source, length, sampleRate } = session;
  return [
    buildPropertySection('Session', [
      ['Name', name],
      ['Location', displayLocation(source)],
      ['Duration', app.formatLength(length, sampleRate)],
      ['Sample Rate', `${sampleRate} Hz`],
      ['Bit Depth', bitDepthText(state.bitDepth)],
      ['Tempo', `${state.tempo} BPM, ${state.beatsPerBar}/4`],
      ['Tracks', String(state.tracks.length)],
      ['Clips', String(state.clips.length)],
    ]),
    buildPropertySection('Metronome', [
      checkRow('Click', 'Play the metronome', state.metronome, () => commands.run('mt.metronome')),
      choiceRow(
        'Sound',
        metronomeSounds.map(({ id, label }) => [id, label] as const),
        metronomeSoundOf(app, session),
        (sound) => commands.run(metronomeSoundCommand(sound)),
      ),
      buttonRow('Edit Pattern...', () => commands.run('mt.metronomePattern')),
    ]),
    buildPropertySection('Time Display', [
      choiceRow(
        'Format',
        timeFormats.map(({ id, label }) => [id, label] as const),
        prefs.get('timeFormat'),
        (format) => prefs.set('timeFormat', format),
      ),
      buttonRow('Edit Tempo...', () => commands.run('mt.sessionProperties')),
    ]),
  ];
}
