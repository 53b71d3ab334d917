import type { App } from '../../core/app';
import { readNumber, trackTouched } from '../../core/ui/form';
import { buildNumberField } from '../../core/ui/number-field';
import type { SessionDocument } from '../../session/document';
import { withChanges } from '../../session/edits/with-changes';
import type { SessionState } from '../../session/records';

/** The edited fields only. */
type TempoChanges = Partial<Pick<SessionState, 'tempo' | 'beatsPerBar'>>;

/** Builds the fields for the tempo and the beats per bar of a session. Empty or unedited fields keep their values. */
export function buildTempoFields({ tempo, beatsPerBar }: SessionState) {
  const tempoField = buildNumberField({ min: 20, max: 400, step: 0.1, value: tempo });
  const beatsField = buildNumberField({ min: 1, max: 16, step: 1, value: beatsPerBar });
  const touched = trackTouched(tempoField, beatsField);
  return {
    tempoField,
    beatsField,
    read(): TempoChanges {
      const beat: { tempo?: number; beatsPerBar?: number } = {};
      if (touched.has(tempoField)) beat.tempo = readNumber(tempoField, tempo);
      if (touched.has(beatsField)) beat.beatsPerBar = Math.round(readNumber(beatsField, beatsPerBar));
      return beat;
    },
  };
}

/** Applies changes of session settings as an undo step. The tempo also becomes the default of the time display. */
export function applyTempo(
  { prefs }: App,
  session: SessionDocument,
  label: string,
  changes: TempoChanges & Partial<SessionState>,
): void {
  session.apply(label, withChanges(session.state, changes));
  const { tempo, beatsPerBar } = changes;
  if (tempo !== undefined) prefs.set('tempo', tempo);
  if (beatsPerBar !== undefined) prefs.set('beatsPerBar', beatsPerBar);
}
