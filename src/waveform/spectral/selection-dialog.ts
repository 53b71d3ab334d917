/*
 * Lets the user type exact bounds for a spectral selection. The fields start from the current
 * selection if it is a single rectangle, otherwise from the edit range and the full band up to
 * half the sample rate. On submit, the fields are read back, checked for order and passed on as
 * one rectangle, which replaces all previous shapes.
 */
import type { AudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import { showDialog } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import { buildFields } from '../../core/ui/form';
import { buildNumberField } from '../../core/ui/number-field';
import { getSpectralSelection, setSpectralSelection } from './selection';

/** Opens the dialog for selecting exact times and frequencies. */
export async function openSpectralSelectionDialog(app: App, document: AudioDocument): Promise<void> {
  const { sampleRate: rate, selection } = document;
  const nyquist = rate / 2;
  const shapes = getSpectralSelection(app, document)?.shapes ?? [];
  const [only] = shapes;
  const [start, end] = document.editRange();
  // The length is tested first, since `only` is undefined without shapes.
  const current =
    shapes.length === 1 && only.type === 'rect' ? only : { t0: start, t1: end, f0: 0, f1: nyquist };

  const time = (label: string, frame: number) =>
    buildElement('input', {
      type: 'text',
      'aria-label': label,
      defaultValue: app.formatTime(Math.round(frame), rate),
    });
  const frequency = (label: string, value: number) =>
    buildNumberField({
      'aria-label': label,
      min: 0,
      max: nyquist,
      step: 1,
      defaultValue: String(Math.round(value)),
    });
  const startField = time('Start time', current.t0);
  const endField = time('End time', current.t1);
  // A rectangle may be stored with `f0` above `f1`. Unless sorted here and in `onSubmit`, its
  // untouched fields would fail the check there.
  const lowField = frequency('Low frequency in hertz', Math.min(current.f0, current.f1));
  const highField = frequency('High frequency in hertz', Math.max(current.f0, current.f1));

  /** The fields show rounded values, so unchanged fields keep the exact ones. */
  const isTyped = ({ value, defaultValue }: HTMLInputElement) => value !== defaultValue;
  const timeOf = (field: HTMLInputElement, frame: number) => (isTyped(field) ? parse(field.value) : frame);
  // At a rate of 11025, the highest frequency 5512.5 is shown as 5513 but stays 5512.5 unless
  // edited. An emptied field gives NaN.
  const frequencyOf = (field: HTMLInputElement, value: number) =>
    isTyped(field) ? field.valueAsNumber : value;
  const parse = (text: string) => app.parseTime(text, rate);
  await showDialog({
    title: 'Spectral Selection',
    body: buildFields(
      ['Start:', startField],
      ['End:', endField],
      ['Low Frequency (Hz):', lowField],
      ['High Frequency (Hz):', highField],
    ),
    buttons: [
      { label: 'Cancel', value: null },
      { label: 'Select', value: true, primary: true },
    ],
    onSubmit() {
      const t0 = timeOf(startField, current.t0);
      const t1 = timeOf(endField, current.t1);
      const f0 = frequencyOf(lowField, Math.min(current.f0, current.f1));
      const f1 = frequencyOf(highField, Math.max(current.f0, current.f1));
      // Also rejects NaN.
      if (!(t1 > t0 && f1 > f0)) {
        app.notify('Enter a start before the end and a low frequency below the high frequency.', {
          error: true,
        });
        return false;
      }
      // This also sets the time selection, widened to whole frames and cut to the document. If no
      // frames remain, as with a start beyond the end of the document, the spectral selection is
      // cleared instead.
      setSpectralSelection(app, document, {
        channels: selection.channels,
        shapes: [{ type: 'rect', t0, t1, f0, f1 }],
      });
      return true;
    },
  });
}
