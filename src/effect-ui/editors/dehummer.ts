/*
 * Describes the dehummer to the shared response graph: its scale, its curve and one handle that
 * edits the base notch.
 */
import { dehummer } from '../../effects/catalogue/dehummer';
import { snapFrequencies } from '../graphs/frequency-axis';
import { createResponseGraphEditor } from '../graphs/response-editor';

/** The response of the notches at the hum and its harmonics. */
export const dehummerEditor = createResponseGraphEditor(dehummer, {
  label: 'Hum filter response',
  span: [-80, 6],
  step: 10,
  // Notches can be narrower than the distance between graph frequencies, so the frequencies are
  // first snapped to the notches.
  response: (values, frequencies, rate) =>
    dehummer.response!(values, snapFrequencies(frequencies, notches(values)), rate),
  handles: ({ frequency, gain, q }) => [
    {
      label: 'Base notch',
      freq: frequency,
      gain,
      q,
      ids: { freq: 'frequency', gain: 'gain', q: 'q' },
    },
  ],
});

/**
 * 50 Hz with 3 harmonics gives 50, 100 and 150.
 */
function notches({ frequency, harmonics }: typeof dehummer.defaults): number[] {
  return Array.from({ length: harmonics }, (_, i) => frequency * (i + 1));
}
