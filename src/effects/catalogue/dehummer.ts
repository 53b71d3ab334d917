import { dbToGain, gainToDb } from '../../core/decibels';
import { defineEffect } from '../definition';
import { type BiquadCoefficients, biquadMagnitude, biquadPhase, resonanceDecay } from '../filter-design';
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
  // biome-ignore format: compact presets
  presets: [
    { name: 'Mains 60 Hz', values: {} },
    { name: 'Mains 50 Hz', values: { frequency: 50 } },
    { name: 'Ground Loop Buzz 60 Hz', values: { q: 25, gain: -50, harmonics: 16, slope: 95 } },
    { name: 'Ground Loop Buzz 50 Hz', values: { frequency: 50, q: 25, gain: -50, harmonics: 16, slope: 95 } },
    { name: 'Light Touch 60 Hz', values: { q: 60, gain: -24, harmonics: 3, slope: 60 } },
    { name: 'Light Touch 50 Hz', values: { frequency: 50, q: 60, gain: -24, harmonics: 3, slope: 60 } },
  ],
  contextFrames: ({ frequency, q }, rate) => resonanceDecay(frequency, q) * rate,
  response: ({ frequency, q, gain, harmonics, slope, humOnly }, frequencies, rate) => {
    const notches = Array.from({ length: harmonics }, (_, harmonic) => harmonic)
      .filter((harmonic) => frequency * (harmonic + 1) < 0.45 * rate)
      .map((harmonic) => humNotch(frequency * (harmonic + 1), q, gain * (slope / 100) ** harmonic, rate));
    return Float32Array.from(frequencies, (f) => {
      const magnitude = notches.reduce((product, notch) => product * biquadMagnitude(notch, f, rate), 1);
      if (!humOnly) return gainToDb(Math.max(1e-6, magnitude));
      // The removed hum is the difference of two signals, not of their levels.
      const phase = notches.reduce((sum, notch) => sum + biquadPhase(notch, f, rate), 0);
      return gainToDb(
        Math.max(1e-6, Math.hypot(1 - magnitude * Math.cos(phase), magnitude * Math.sin(phase))),
      );
    });
  },
});

/** Designs a notch from poles and zeros at the same angle. Their radii determine its width and depth. */
function humNotch(frequency: number, q: number, gain: number, rate: number): BiquadCoefficients {
  const pole = Math.exp((-Math.PI * frequency) / (q * rate));
  const zero = 1 - dbToGain(gain) * (1 - pole);
  const cos = Math.cos((2 * Math.PI * frequency) / rate);
  return { b0: 1, b1: -2 * zero * cos, b2: zero * zero, a1: -2 * pole * cos, a2: pole * pole };
}
