import type { App } from '../../core/app';
import { readNumber, trackTouched } from '../../core/ui/form';
import { buildNumberField } from '../../core/ui/number-field';
import type { SessionDocument } from '../../session/document';
import { withChanges } from '../../session/edits/with-changes';
import type { SessionState } from '../../session/records';

/** What of a session's beat someone has entered. */
type TempoChanges = Partial<Pick<SessionState, 'tempo' | 'beatsPerBar'>>;

/** The fields for a session's tempo and beats. One that is emptied, or that nobody has touched, leaves its value alone. */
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

/** Records changes of a session's settings as a step. New time displays go by its tempo from then on. */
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
