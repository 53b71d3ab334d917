import type { App } from '../../core/app';
import { buildElement } from '../../core/ui/element';
import { clamp } from '../../effects/values';
import type { SessionDocument } from '../../session/document';
import { withChanges } from '../../session/edits/with-changes';
import type { SessionState } from '../../session/records';

/** The fields for a session's tempo and beats. What cannot be read counts as the usual value. */
export function buildTempoFields({ tempo, beatsPerBar }: SessionState) {
  const tempoField = buildElement('input', { type: 'number', min: 20, max: 400, step: 0.1, value: tempo });
  const beatsField = buildElement('input', { type: 'number', min: 1, max: 16, step: 1, value: beatsPerBar });
  return {
    tempoField,
    beatsField,
    read: () => ({
      tempo: clamp(tempoField.valueAsNumber || 120, 20, 400),
      beatsPerBar: clamp(Math.round(beatsField.valueAsNumber || 4), 1, 16),
    }),
  };
}

/** Records changes of a session's settings as a step. New time displays go by its tempo from then on. */
export function applyTempo(
  { prefs }: App,
  session: SessionDocument,
  label: string,
  changes: Pick<SessionState, 'tempo' | 'beatsPerBar'> & Partial<SessionState>,
): void {
  session.apply(label, withChanges(session.state, changes));
  prefs.set('tempo', changes.tempo);
  prefs.set('beatsPerBar', changes.beatsPerBar);
}
