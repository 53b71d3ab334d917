import type { App } from '../../core/app';
import { showDialog } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import { buildCheckBox, buildFields, cancelAndOk } from '../../core/ui/form';
import { bitDepthText } from '../../panels/audio-facts';
import type { SessionDocument } from '../../session/document';
import { applyTempo, buildTempoFields } from './tempo-fields';

/** Shows the properties of a session, and edits its tempo and automatic crossfades. */
export async function editSessionProperties(app: App, session: SessionDocument): Promise<void> {
  const { state, length, sampleRate } = session;
  const { tempoField, beatsField, read } = buildTempoFields(state);
  const crossfades = buildCheckBox('Create crossfades when clips overlap', state.autoCrossfade);
  const fact = (text: string) => buildElement('output', text);
  const confirmed = await showDialog({
    title: 'Session Properties',
    body: buildElement(
      'div.form',
      buildFields(
        ['Sample Rate:', fact(`${sampleRate} Hz`)],
        ['Bit Depth:', fact(bitDepthText(state.bitDepth))],
        ['Duration:', fact(app.formatLength(length, sampleRate))],
        ['Tempo:', tempoField, 'beats per minute'],
        ['Time Signature:', beatsField, 'beats per bar'],
        ['Crossfades:', crossfades.el],
      ),
    ),
    buttons: cancelAndOk,
  });
  if (confirmed) {
    applyTempo(app, session, 'Session Properties', { ...read(), autoCrossfade: crossfades.box.checked });
  }
}
