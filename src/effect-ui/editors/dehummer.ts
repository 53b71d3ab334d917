import { dehummer } from '../../effects/catalogue/dehummer';
import type { EffectValues } from '../../effects/params';
import { createResponseGraphEditor } from '../graphs/response-editor';

/** The notches of the hum and its harmonics. */
export const dehummerEditor = createResponseGraphEditor({
  label: 'Hum filter response',
  span: [-80, 6],
  step: 10,
  response: (values, frequencies, rate) =>
    dehummer.response!(values, aimAtNotches(values, frequencies), rate),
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

/**
 * Notches are narrower than the steps between the curve's frequencies. The one next to each notch moves into its middle,
 * so that the curve shows how deep it is.
 */
function aimAtNotches({ frequency, harmonics }: EffectValues, frequencies: ArrayLike<number>): Float64Array {
  const base = Number(frequency);
  const halfStep = Math.sqrt(frequencies[1] / frequencies[0]);
  return Float64Array.from(frequencies, (f) => {
    const notch = base * Math.min(Number(harmonics), Math.max(1, Math.round(f / base)));
    return Math.max(notch / f, f / notch) <= halfStep ? notch : f;
  });
}
