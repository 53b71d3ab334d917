/*
 * Declares a filter of six notches with a common width and a master gain. One table of parameter
 * names drives the presets, the context length and the response curve, so a loop over it replaces
 * six copies of the same code. The generated names must match those that sectionParams makes from
 * the same prefixes.
 */
import { defineEffect } from '../definition';
import { cascadeResponseDb, notchCutBiquad, resonanceDecay } from '../filter-design';
import { boolParam, choiceParam, decibelParam, frequencyParam, sectionParams } from '../params';

/** The Q factors of the widths. */
const widths = [60, 20, 8, 3];

/**
 * The const assertions keep the names as literals, so that values[on] and the like can be typed by
 * parameter.
 */
const bands = (['band1', 'band2', 'band3', 'band4', 'band5', 'band6'] as const).map(
  (key) => ({ on: `${key}On`, freq: `${key}Freq`, gain: `${key}Gain` }) as const,
);

const notch = (frequency: number, first = false) => [
  boolParam('on', 'On', first),
  frequencyParam('freq', 'Frequency', 10, 20000, frequency),
  decibelParam('gain', 'Gain', -90, 0, -30),
];

/**
 * Sets all six notches, not just those with a frequency, so nothing remains from earlier settings.
 * Single 60 Hz Cut turns on the first at 60 Hz, turns the other five off and parks them at 1000
 * Hz, and gives every notch a depth of -40 dB. The width is an index: 0 stands for a Q of 60.
 */
function notchPreset(name: string, frequencies: readonly number[], gain: number, width: number) {
  const values = bands.map(({ on, freq, gain: depth }, i) => ({
    [on]: i < frequencies.length,
    [freq]: frequencies[i] ?? 1000,
    [depth]: gain,
  }));
  // Merges the width and the six small objects into one. Their keys differ, so none overwrites
  // another.
  return { name, values: Object.assign({ width }, ...values) };
}

export const notchFilter = defineEffect({
  id: 'notchFilter',
  name: 'Notch Filter',
  group: 'Filter and EQ',
  about:
    'Removes up to six narrow bands, such as mains hum with its harmonics or a whistle. Fix Gains gives all of them the depth of the first notch.',
  kind: 14,
  params: [
    decibelParam('gain', 'Master Gain', -24, 24, 0),
    choiceParam('width', 'Notch Width', ['Super Narrow', 'Narrow', 'Medium', 'Wide'], 1),
    boolParam('fixGains', 'Fix Gains to Notch 1'),
    ...sectionParams('Notch 1', 'band1', notch(60, true)),
    ...sectionParams('Notch 2', 'band2', notch(120)),
    ...sectionParams('Notch 3', 'band3', notch(180)),
    ...sectionParams('Notch 4', 'band4', notch(240)),
    ...sectionParams('Notch 5', 'band5', notch(300)),
    ...sectionParams('Notch 6', 'band6', notch(360)),
    boolParam('ultraQuiet', 'Ultra-Quiet'),
  ],
  // With fixed gains, all notches have the gain of the first one.
  enabledIf: {
    band2Gain: ({ fixGains }) => !fixGains,
    band3Gain: ({ fixGains }) => !fixGains,
    band4Gain: ({ fixGains }) => !fixGains,
    band5Gain: ({ fixGains }) => !fixGains,
    band6Gain: ({ fixGains }) => !fixGains,
  },
  presets: [
    notchPreset('Mains Hum 60 Hz', [60, 120, 180, 240, 300, 360], -30, 1),
    notchPreset('Mains Hum 50 Hz', [50, 100, 150, 200, 250, 300], -30, 1),
    notchPreset('Single 60 Hz Cut', [60], -40, 0),
    notchPreset('Whistle at 1 kHz', [1000, 2000, 3000], -36, 0),
    notchPreset('Broadcast Tone Removal', [19000, 15734], -60, 0),
  ],
  layout: {
    wide: true,
    table: {
      label: 'Notches',
      rows: [
        { label: 'Frequency', settings: ['freq'] },
        { label: 'Gain', settings: ['gain'] },
        { label: 'Enable', settings: ['on'] },
      ],
    },
  },
  bands,
  contextFrames: (values, rate) => {
    // Notches that are off do not ring and are left out.
    const frequencies = bands.filter(({ on }) => values[on]).map(({ freq }) => values[freq]);
    // At a given Q the lowest frequency rings longest, so it sets the length for all. The check
    // for an empty list is needed because Math.min without arguments returns Infinity.
    return frequencies.length > 0 ? resonanceDecay(Math.min(...frequencies), widths[values.width]) * rate : 0;
  },
  response: (values, frequencies, rate) => {
    const sections = bands
      .filter(({ on }) => values[on])
      .map(({ freq, gain }) => {
        // The first notch lends its gain even when it is itself off. The gains of the others keep
        // their values but have no effect here.
        const depth = values.fixGains ? values.band1Gain : values[gain];
        return notchCutBiquad(rate, values[freq], widths[values.width], depth);
      });
    // The master gain goes in separately from the sections, so it shifts the whole curve even with
    // no notch on.
    return cascadeResponseDb(sections, frequencies, rate, values.gain);
  },
});
