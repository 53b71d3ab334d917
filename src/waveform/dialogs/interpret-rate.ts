import type { AudioDocument } from '../../audio/audio-document';
import { checkSampleRate, sampleRateLimits } from '../../audio/sample-rates';
import type { App } from '../../core/app';
import { showDialog } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import { buildFields, cancelAndOk } from '../../core/ui/form';
import { buildRateField } from './rate-field';
import './interpret-rate.css';

/** Asks for the rate at which to play the samples unchanged. Resolves to null if cancelled. */
export async function askInterpretedRate(app: App, document: AudioDocument): Promise<number | null> {
  const { sampleRate, length } = document;
  const [field, suggestions] = buildRateField(sampleRate);
  const duration = buildElement('output');
  const error = buildElement('div.dialog-error', { role: 'alert' });
  const update = () => {
    const rate = field.valueAsNumber;
    duration.textContent = rate >= sampleRateLimits.min ? app.formatLength(length, rate) : '—';
  };
  field.addEventListener('input', update);
  update();
  const confirmed = await showDialog({
    title: 'Interpret Sample Rate',
    body: buildElement(
      'div.form.interpret-rate',
      buildFields(
        ['Current sample rate:', buildElement('output', `${sampleRate} Hz`)],
        ['Interpret sample rate as:', field, suggestions, 'Hz'],
        ['File duration:', duration],
      ),
      buildElement(
        'p.note',
        'The samples stay as they are and play faster or slower, which changes pitch and length together.',
      ),
      error,
    ),
    buttons: cancelAndOk,
    onSubmit() {
      error.textContent = checkSampleRate(field.valueAsNumber);
      return !error.textContent;
    },
  });
  return confirmed ? Math.round(field.valueAsNumber) : null;
}
