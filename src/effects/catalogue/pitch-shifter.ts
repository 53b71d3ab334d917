/*
 * Declares a pitch shifter with two methods, selected by autoSplice: an FFT method with a
 * precision, or splicing at a chosen frequency and overlap. The switch decides both which settings
 * are enabled and which formula gives the latency.
 */
import { defineEffect } from '../definition';
import { boolParam, choiceParam, frequencyParam, numberParam, percentParam } from '../params';
import { pitchFftSize } from '../pitch';

export const pitchShifter = defineEffect({
  id: 'pitchShifter',
  name: 'Pitch Shifter',
  group: 'Time and Pitch',
  kind: 120,
  params: [
    numberParam('semitones', 'Semitones', -24, 24, 0, 'st', { step: 1 }),
    numberParam('cents', 'Cents', -100, 100, 0, 'ct', { step: 1 }),
    choiceParam('precision', 'Precision', ['Low', 'Medium', 'High'], 1),
    boolParam('formants', 'Preserve Formants', false),
    boolParam('autoSplice', 'Use Automatic Settings', true),
    frequencyParam('splice', 'Splicing Frequency', 10, 200, 48),
    percentParam('overlap', 'Overlapping', 30, { min: 1, max: 50, step: 0.1 }),
  ],
  enabledIf: {
    // Precision and formants belong to the automatic method, splice and overlap to the manual one,
    // so the two pairs are never enabled together.
    precision: ({ autoSplice }) => autoSplice,
    formants: ({ autoSplice }) => autoSplice,
    splice: ({ autoSplice }) => !autoSplice,
    overlap: ({ autoSplice }) => !autoSplice,
  },
  presets: [
    { name: 'Unchanged', values: {} },
    { name: 'Up an Octave', values: { semitones: 12 } },
    { name: 'Down an Octave', values: { semitones: -12, precision: 2 } },
    { name: 'Up a Fifth', values: { semitones: 7 } },
    { name: 'Slight Detune', values: { cents: 12 } },
    { name: 'Deeper Voice', values: { semitones: -3, formants: true } },
    { name: 'Smaller Voice', values: { semitones: 4, formants: true } },
  ],
  latency: ({ autoSplice, precision, splice }, rate) =>
    autoSplice ? pitchFftSize(precision, rate) : spliceLatency(splice, rate),
});

/**
 * The latency of the splicing algorithm: half the splice distance and two frames. In 32-bit arithmetic, like the
 * kernel.
 */
function spliceLatency(frequency: number, rate: number): number {
  // The floor of 8 frames matters only at very low rates, since the highest splicing frequency is
  // 200 Hz.
  const distance = Math.max(8, Math.fround(Math.fround(rate) / Math.fround(frequency)));
  // At 48000 Hz and 48 Hz the distance is 1000 frames, which gives 2 + 500 = 502. Rounding after
  // each step matters, as a double could fall on the other side of a half and differ by one frame.
  return Math.round(Math.fround(2 + Math.fround(0.5 * distance)));
}
