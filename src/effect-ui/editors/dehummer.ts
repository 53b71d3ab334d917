import { dehummer } from '../../effects/catalogue/dehummer';
import type { EffectValues } from '../../effects/params';
import { aimAt } from '../graphs/frequency-axis';
import { createResponseGraphEditor } from '../graphs/response-editor';

/** The notches of the hum and its harmonics. */
export const dehummerEditor = createResponseGraphEditor({
  label: 'Hum filter response',
  span: [-80, 6],
  step: 10,
  response: (values, frequencies, rate) =>
    dehummer.response!(values, aimAt(frequencies, notches(values)), rate),
  handles: ({ frequency, gain, q }) => [
    {
      label: 'Base notch',
      freq: Number(frequency),
      gain: Number(gain),
      q: Number(q),
      ids: { freq: 'frequency', gain: 'gain', q: 'q' },
    },
  ],
});

function notches({ frequency, harmonics }: EffectValues): number[] {
  return Array.from({ length: Number(harmonics) }, (_, i) => Number(frequency) * (i + 1));
}
