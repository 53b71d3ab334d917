import { defineEffect } from '../definition';
import { boolParam, decibelParam, frequencyParam, numberParam, percentParam, qParam } from '../params';

export const dehummer = defineEffect({
  id: 'dehummer',
  name: 'DeHummer',
  group: 'Noise Reduction / Restoration',
  kind: 130,
  params: [
    frequencyParam('frequency', 'Frequency', 20, 1000, 60, { step: 0.1 }),
    qParam('q', 'Q', 5, 200, 30, { step: 1 }),
    decibelParam('gain', 'Gain', -80, 0, -40),
    numberParam('harmonics', 'Number of Harmonics', 1, 20, 6, '', { step: 1 }),
    percentParam('slope', 'Harmonic Slope', 75),
    boolParam('humOnly', 'Output Hum Only'),
  ],
  // biome-ignore format: a preset stays on as few lines as it fills
  presets: [
    { name: 'Mains 60 Hz', values: {} },
    { name: 'Mains 50 Hz', values: { frequency: 50 } },
    { name: 'Ground Loop Buzz 60 Hz', values: { q: 25, gain: -50, harmonics: 16, slope: 95 } },
    { name: 'Ground Loop Buzz 50 Hz', values: { frequency: 50, q: 25, gain: -50, harmonics: 16, slope: 95 } },
    { name: 'Light Touch 60 Hz', values: { q: 60, gain: -24, harmonics: 3, slope: 60 } },
    { name: 'Light Touch 50 Hz', values: { frequency: 50, q: 60, gain: -24, harmonics: 3, slope: 60 } },
  ],
  response: ({ frequency, q, gain, harmonics, slope, humOnly }, frequencies, rate) => {
    const notches = Array.from({ length: harmonics }, (_, harmonic) => ({
      frequency: frequency * (harmonic + 1),
      gain: gain * (slope / 100) ** harmonic,
    })).filter((notch) => notch.frequency < 0.45 * rate);
    return Float32Array.from(frequencies, (f) => {
      const rest = notches.reduce(
        (product, notch) => product * humNotchMagnitude(f, notch.frequency, q, notch.gain, rate),
        1,
      );
      return 20 * Math.log10(Math.max(1e-6, humOnly ? Math.abs(1 - rest) : rest));
    });
  },
});

/** What is left at a frequency under a notch whose zeros lie a little further out than its poles. */
function humNotchMagnitude(frequency: number, center: number, q: number, gain: number, rate: number): number {
  const pole = Math.exp((-Math.PI * center) / q / rate);
  const zero = 1 - 10 ** (gain / 20) * (1 - pole);
  const cos = Math.cos((2 * Math.PI * center) / rate);
  const angle = (2 * Math.PI * frequency) / rate;
  /** |1 - 2 r cos z^-1 + r^2 z^-2| on the unit circle. */
  const distance = (radius: number) =>
    Math.hypot(
      1 - 2 * radius * cos * Math.cos(angle) + radius * radius * Math.cos(2 * angle),
      2 * radius * cos * Math.sin(angle) - radius * radius * Math.sin(2 * angle),
    );
  return distance(zero) / distance(pole);
}
