import type { App } from '../../core/app';
import { showDialog } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import { buildFields, buildSelect, cancelAndOk } from '../../core/ui/form';
import type { SessionDocument } from '../../session/document';
import { metronomeSounds } from '../../session/metronome-sounds';
import { metronomeSoundOf, setMetronomeSound } from '../metronome-sound';
import { applyTempo, buildTempoFields } from './tempo-fields';

/** Edits the tempo, the beats per bar and the sound of the metronome. */
export async function editMetronomePattern(app: App, session: SessionDocument): Promise<void> {
  const { tempoField, beatsField, read } = buildTempoFields(session.state);
  const sounds = metronomeSounds.map(({ id, label }) => [id, label] as const);
  const sound = buildSelect(sounds, metronomeSoundOf(app, session));
  const confirmed = await showDialog({
    title: 'Metronome Pattern',
    body: buildElement(
      'div.form',
      buildFields(
        ['Tempo (BPM):', tempoField],
        ['Beats per Bar:', beatsField],
        ['Sound:', sound, 'accented first beat'],
      ),
    ),
    buttons: cancelAndOk,
  });
  if (!confirmed) return;
  setMetronomeSound(app, session, sound.value);
  applyTempo(app, session, 'Metronome Pattern', read());
}
