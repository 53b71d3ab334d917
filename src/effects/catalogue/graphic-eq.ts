import { roundTo } from '../../core/numbers';
import { frequencyLabel, shortFrequencyLabel } from '../band-labels';
import { defineEffect } from '../definition';
import {
  cascadeResponseDb,
  correctGraphicEqGains,
  octaveSpacingQ,
  proportionalPeakBiquad,
} from '../filter-design';
import { choiceParam, decibelParam } from '../params';

/** The distance of two frequencies in octaves. */
const octaves = (from: number, to: number) => Math.log2(to / from);

/** Presets as functions of the band's frequency in Hz, with gains in dB. */
const presets: Readonly<Record<string, (frequency: number) => number>> = {
  Flat: () => 0,
  'Smile Curve': (f) => 5 * Math.min(1, (octaves(1000, f) / 4) ** 2),
  'Low Volume Fullness': (f) => {
    if (f < 200) return 6 * Math.min(1, octaves(f, 200) / 2.5);
    return f > 6000 ? 3 * Math.min(1, octaves(6000, f) / 1.5) : 0;
  },
  'Speech Clarity': (f) => {
    if (f < 250) return f < 100 ? -8 : -2;
    return f >= 1800 && f <= 5000 ? 3 : 0;
  },
  'Bass Cut': (f) => (f <= 125 ? -12 * Math.min(1, octaves(f, 250) / 2) : 0),
  'Treble Cut': (f) => (f >= 6000 ? -10 * Math.min(1, octaves(4000, f) / 2) : 0),
};

function graphicEq(kind: number, frequencies: readonly number[], spacing: number) {
  const bands = frequencies.map((freq, i) => ({ freq, gain: `band${i + 1}` }) as const);
  const count = bands.length;
  const q = octaveSpacingQ(spacing);
  const ends: Readonly<Record<number, string>> = { 0: '<', [count - 1]: '>' };
  return defineEffect({
    id: `graphicEq${count}`,
    name: `Graphic Equalizer (${count} Bands)`,
    group: 'Filter and EQ',
    about: `Boosts or cuts ${count} fixed bands. High accuracy makes up for the overlap of neighboring bands, so that the curve follows the sliders. Range sets how far the sliders reach.`,
    kind,
    params: [
      decibelParam('gain', 'Master Gain', -50, 50, 0),
      choiceParam('accuracy', 'Accuracy', ['Standard', 'High'], 1),
      ...bands.map(({ freq, gain }, i) =>
        decibelParam(gain, frequencyLabel(freq), -24, 24, 0, {
          section: 'Bands',
          short: (ends[i] ?? '') + shortFrequencyLabel(freq),
        }),
      ),
      decibelParam('range', 'Range', 6, 48, 48, { step: 1 }),
    ],
    presets: Object.entries(presets).map(([name, gainAt]) => ({
      name,
      values: Object.fromEntries(bands.map(({ freq, gain }) => [gain, roundTo(gainAt(freq), 1)])),
    })),
    bands,
    layout: { wide: count > 10, vertical: ['Bands'], order: ['Bands', null] },
    response: (values, graphFrequencies, rate) => {
      const sliders = bands.map(({ gain }) => values[gain]);
      const gains = values.accuracy === 1 ? correctGraphicEqGains(sliders, frequencies, q, rate) : sliders;
      const sections = frequencies
        .filter((frequency) => frequency <= 0.46 * rate)
        .map((frequency, i) => proportionalPeakBiquad(rate, frequency, q, gains[i]));
      return cascadeResponseDb(sections, graphFrequencies, rate, values.gain);
    },
  });
}

export const graphicEq10 = graphicEq(11, [31.5, 63, 125, 250, 500, 1000, 2000, 4000, 8000, 16000], 1);

// biome-ignore format: a compact list
export const graphicEq20 = graphicEq(12, [
  22.4, 31.5, 45, 63, 90, 125, 180, 250, 355, 500, 710, 1000, 1400, 2000, 2800, 4000, 5600, 8000, 11200, 16000,
], 1 / 2);

// biome-ignore format: a compact list
export const graphicEq30 = graphicEq(13, [
  25, 31.5, 40, 50, 63, 80, 100, 125, 160, 200, 250, 315, 400, 500, 630, 800, 1000, 1250, 1600, 2000, 2500,
  3150, 4000, 5000, 6300, 8000, 10000, 12500, 16000, 20000,
], 1 / 3);
