import { createResponseGraphEditor } from '../graphs/response-editor';

/** The notches of the hum and its harmonics. */
export const dehummerEditor = createResponseGraphEditor({
  label: 'Hum filter response',
  span: [-80, 6],
  step: 10,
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
