/*
 * Declares an equalizer with five bells, two shelves and two pass filters, and computes the curve
 * drawn for it. The parameters are built from three small templates and named by a prefix for each
 * band. The same prefixes feed the list of bands for the graph and the list of filter sections, so
 * a renamed prefix must change in all of them. For a curve, the values become biquad sections
 * first, and the cascade of these is then evaluated at the given frequencies.
 */
import { defineEffect } from '../definition';
import {
  type BiquadCoefficients,
  butterworthCascade,
  cascadeResponseDb,
  highShelfBiquad,
  lowShelfBiquad,
  peakBiquad,
  proportionalPeakBiquad,
} from '../filter-design';
import {
  boolParam,
  choiceParam,
  decibelParam,
  frequencyParam,
  qParam,
  sectionParams,
  type ValuesOf,
} from '../params';

/** Slopes by the order of the filter. */
const slopes = [
  { value: 1, label: '6 dB/oct' },
  { value: 2, label: '12 dB/oct' },
  { value: 3, label: '18 dB/oct' },
  { value: 4, label: '24 dB/oct' },
  { value: 6, label: '36 dB/oct' },
  { value: 8, label: '48 dB/oct' },
];

/**
 * The slope value is the filter order and goes unchanged to butterworthCascade. Each order adds 6
 * dB per octave, so a preset with hpSlope 4 asks for 24 dB/oct.
 */
const pass = (frequency: number) => [
  boolParam('on', 'On'),
  frequencyParam('freq', 'Frequency', 10, 20000, frequency),
  choiceParam('slope', 'Slope', slopes, 2),
];

/**
 * Shelves start switched off, unlike the bells, so a preset that uses one must set its on value as
 * well as its gain.
 */
const shelf = (frequency: number) => [
  boolParam('on', 'On'),
  frequencyParam('freq', 'Frequency', 10, 20000, frequency),
  decibelParam('gain', 'Gain', -48, 48, 0),
  qParam('q', 'Q', 0.1, 4, 0.71),
];

/**
 * Bells start switched on but with 0 dB, at which a bell is flat. A preset therefore needs to give
 * only the gain, as Mud Cleanup does with band2Gain -5.
 */
const bell = (frequency: number) => [
  boolParam('on', 'On', true),
  frequencyParam('freq', 'Frequency', 10, 20000, frequency),
  decibelParam('gain', 'Gain', -48, 48, 0),
  qParam('q', 'Q', 0.1, 100, 1),
];

/**
 * The position in this list gives each bell its number on the graph, 1 to 5.
 */
const bells = ['band1', 'band2', 'band3', 'band4', 'band5'] as const;

/** The parameters of a shelf or bell. */
const bandOf = <const Key extends string>(key: Key) =>
  ({ on: `${key}On`, freq: `${key}Freq`, gain: `${key}Gain`, q: `${key}Q` }) as const;

/**
 * A constant of its own, so that parametricEqSections can derive the type of its values from it.
 */
const params = [
  decibelParam('gain', 'Master Gain', -80, 40, 0),
  choiceParam('qMode', 'Constant', ['Q', 'Width']),
  ...sectionParams('High Pass', 'hp', pass(60)),
  ...sectionParams('Low Shelf', 'ls', shelf(100)),
  ...sectionParams('Band 1', 'band1', bell(120)),
  ...sectionParams('Band 2', 'band2', bell(400)),
  ...sectionParams('Band 3', 'band3', bell(1000)),
  ...sectionParams('Band 4', 'band4', bell(3000)),
  ...sectionParams('Band 5', 'band5', bell(8000)),
  ...sectionParams('High Shelf', 'hs', shelf(8000)),
  ...sectionParams('Low Pass', 'lp', pass(18000)),
  boolParam('ultraQuiet', 'Ultra-Quiet'),
  choiceParam('range', 'Range', ['30 dB', '96 dB']),
];

export const parametricEq = defineEffect({
  id: 'parametricEq',
  name: 'Parametric Equalizer',
  group: 'Filter and EQ',
  about:
    'Shapes the tone with up to five bell bands, low and high shelves and steep high-pass and low-pass filters. Drag the numbered handles on the graph; the wheel, or Alt with the arrow keys, changes the Q of a band.',
  kind: 10,
  params,
  // biome-ignore format: compact presets
  presets: [
    { name: 'Flat', values: {} },
    { name: 'Rumble Guard', values: { hpOn: true, hpFreq: 70, hpSlope: 4 } },
    { name: 'Clear Voice', values: {
      hpOn: true, hpFreq: 90, hpSlope: 3,
      band2Freq: 280, band2Gain: -3, band2Q: 1.2,
      band3Freq: 1200,
      band4Freq: 3500, band4Gain: 3, band4Q: 0.9,
      hsOn: true, hsFreq: 10000, hsGain: 2,
    } },
    { name: 'Mud Cleanup', values: { band2Freq: 300, band2Gain: -5, band2Q: 1.4 } },
    { name: 'Warm Lift', values: {
      lsOn: true, lsFreq: 150, lsGain: 3, hsOn: true, hsFreq: 9000, hsGain: -2,
    } },
    { name: 'Air and Sparkle', values: { hsOn: true, hsFreq: 12000, hsGain: 4, hsQ: 0.6 } },
    { name: 'Telephone Band', values: {
      hpOn: true, hpFreq: 400, hpSlope: 4, lpOn: true, lpFreq: 3400, lpSlope: 4,
      band3Freq: 1500, band3Gain: 4, band3Q: 0.8,
    } },
    { name: 'Bass Boost', values: { lsOn: true, lsFreq: 90, lsGain: 6, band2Freq: 250, band2Gain: -1.5 } },
    { name: 'Gentle Smile', values: {
      lsOn: true, lsFreq: 120, lsGain: 3, band3Gain: -2, band3Q: 0.5, hsOn: true, hsGain: 3,
    } },
  ],
  layout: {
    wide: true,
    table: {
      label: 'Bands',
      rows: [
        { label: 'Frequency', settings: ['freq'] },
        { label: 'Gain', settings: ['gain'] },
        { label: 'Q / Slope', settings: ['q', 'slope'] },
        { label: 'Band', settings: ['on'] },
      ],
    },
  },
  bands: [
    { short: 'HP', on: 'hpOn', freq: 'hpFreq', slope: 'hpSlope' },
    { short: 'L', ...bandOf('ls') },
    ...bells.map((key, i) => ({ short: `${i + 1}`, ...bandOf(key) })),
    { short: 'H', ...bandOf('hs') },
    { short: 'LP', on: 'lpOn', freq: 'lpFreq', slope: 'lpSlope' },
  ],
  // The master gain is no filter section; it is passed beside them and applies even when each band
  // is off.
  response: (values, frequencies, rate) =>
    cascadeResponseDb(parametricEqSections(values, rate), frequencies, rate, values.gain),
});

/**
 * Returns the sections of the bands that are on, in the order from high pass to low pass. With all
 * of them off the list is empty.
 */
function parametricEqSections(values: ValuesOf<typeof params>, rate: number): BiquadCoefficients[] {
  const { hpOn, hpFreq, hpSlope, lsOn, lsFreq, lsQ, lsGain, hsOn, hsFreq, hsQ, hsGain } = values;
  const { lpOn, lpFreq, lpSlope } = values;
  // The index 1 is 'Width' and 0 is 'Q'. The choice affects the five bells but not the shelves,
  // whose Q is used the same way in both modes.
  const bellBiquad = values.qMode === 1 ? peakBiquad : proportionalPeakBiquad;
  // The pass filters are spread because a steep slope takes several sections: order 4 needs two of
  // second order. The last argument of butterworthCascade tells the high pass, true, from the low
  // pass, false. Shelves and bells give one section each.
  return [
    ...(hpOn ? butterworthCascade(rate, hpFreq, hpSlope, true) : []),
    ...(lsOn ? [lowShelfBiquad(rate, lsFreq, lsQ, lsGain)] : []),
    ...bells
      .map(bandOf)
      .filter(({ on }) => values[on])
      .map(({ freq, q, gain }) => bellBiquad(rate, values[freq], values[q], values[gain])),
    ...(hsOn ? [highShelfBiquad(rate, hsFreq, hsQ, hsGain)] : []),
    ...(lpOn ? butterworthCascade(rate, lpFreq, lpSlope, false) : []),
  ];
}
