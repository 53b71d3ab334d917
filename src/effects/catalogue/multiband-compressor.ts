/*
 * Declares a compressor with four bands, three crossovers and a limiter after the sum. One helper
 * builds the parameters of each band, so the bands differ in their id prefix, label and default
 * times but not in their structure. The presets refer to those generated ids, and the latency
 * depends on the limiter settings alone.
 */
import { defineEffect } from '../definition';
import { lookaheadFrames } from '../lookahead';
import { boolParam, decibelParam, frequencyParam, inSection, ratioParam, timeParam } from '../params';

/** The effect's own editor shows these parameters. */
const hidden = true;

/**
 * The const type parameter keeps the id as a literal type, which lets the generated names stay
 * literal too instead of widening to string. The last two arguments are defaults, not limits, and
 * they get shorter from the low band to the high one: 10 and 250 for the first, 1 and 80 for the
 * last.
 */
function band<const Id extends string>(id: Id, name: string, attack: number, release: number) {
  // Each id is the prefix plus a fixed suffix. With 'band1' and 'Low' the section is 'Low Band'
  // and its first parameter is band1Threshold, labelled 'Low Threshold'. A changed suffix must
  // also change in the presets, which spell the names out.
  return inSection(`${name} Band`, [
    decibelParam(`${id}Threshold`, `${name} Threshold`, -60, 0, -18, { hidden }),
    decibelParam(`${id}Gain`, `${name} Gain`, -18, 18, 0, { hidden }),
    ratioParam(`${id}Ratio`, `${name} Ratio`, 2, { hidden }),
    timeParam(`${id}Attack`, `${name} Attack`, 0.1, 500, attack, { hidden }),
    timeParam(`${id}Release`, `${name} Release`, 1, 5000, release, { hidden }),
    boolParam(`${id}Solo`, `Solo ${name}`, false, { hidden }),
    boolParam(`${id}Bypass`, `Bypass ${name}`, false, { hidden }),
  ]);
}

/**
 * The Limiter and Options sections are each filled from two places in the list. The limiter attack
 * comes late in it, so the order values 1 and 2 are what put Attack ahead of Release. A ratio of 1
 * means no compression, which is how Tame Low End works on the lowest band alone: the other three
 * get a ratio of 1.
 */
export const multibandCompressor = defineEffect({
  id: 'multibandCompressor',
  name: 'Multiband Compressor',
  group: 'Amplitude and Compression',
  about:
    'Splits the audio into four bands at the three crossover frequencies, compresses each band on its own and limits the sum. Drag the crossover lines; solo a band to hear it alone, bypass it to leave it untouched.',
  kind: 33,
  params: [
    frequencyParam('xover1', 'Low Crossover', 20, 20000, 120, { hidden }),
    frequencyParam('xover2', 'Mid Crossover', 20, 20000, 2000, { hidden }),
    frequencyParam('xover3', 'High Crossover', 20, 20000, 10000, { hidden }),
    ...band('band1', 'Low', 10, 250),
    ...band('band2', 'Low Mid', 5, 150),
    ...band('band3', 'High Mid', 3, 100),
    ...band('band4', 'High', 1, 80),
    decibelParam('outputGain', 'Output Gain', -18, 18, 0, { section: 'Output' }),
    ...inSection('Limiter', [
      boolParam('limiter', 'Limiter', true),
      decibelParam('limThreshold', 'Threshold', -30, 0, 0),
      decibelParam('limMargin', 'Margin', -30, 0, -0.1),
      timeParam('limRelease', 'Release', 10, 1000, 100, { order: 2 }),
    ]),
    ...inSection('Options', [
      boolParam('brickwall', 'Brickwall Limiter', true),
      boolParam('link', 'Link Channels', true),
    ]),
    timeParam('limAttack', 'Attack', 0.1, 50, 5, { section: 'Limiter', order: 1 }),
    ...inSection('Options', [
      boolParam('linkBands', 'Link Band Controls'),
      boolParam('spectrum', 'Spectrum on Input'),
    ]),
  ],
  enabledIf: { brickwall: ({ limiter }) => limiter },
  // biome-ignore format: compact presets
  presets: [
    { name: 'Default', values: {} },
    { name: 'Gentle Master Polish', values: {
      band1Threshold: -20, band1Ratio: 1.5,
      band2Ratio: 1.5,
      band3Gain: 0.5, band3Ratio: 1.5,
      band4Threshold: -20, band4Gain: 1, band4Ratio: 1.5,
      limThreshold: -3, limMargin: -0.3,
    } },
    { name: 'Tame Low End', values: {
      xover1: 150, band1Threshold: -28, band1Ratio: 4, band2Ratio: 1, band3Ratio: 1, band4Ratio: 1,
    } },
    { name: 'Clear Speech', values: {
      xover1: 100, xover2: 1500, xover3: 7000,
      band1Threshold: -30, band1Gain: -3, band1Ratio: 3,
      band2Threshold: -22, band2Gain: 1, band2Ratio: 2.5,
      band3Threshold: -20, band3Gain: 2,
      band4Threshold: -24, band4Ratio: 2.5,
      limThreshold: -4, limMargin: -1,
    } },
    { name: 'Loud Broadcast', values: {
      band1Threshold: -24, band1Gain: 1, band1Ratio: 3,
      band2Threshold: -24, band2Ratio: 3,
      band3Threshold: -24, band3Gain: 1, band3Ratio: 3,
      band4Threshold: -26, band4Gain: 1, band4Ratio: 3,
      limThreshold: -8, limMargin: -1,
    } },
    { name: 'Soften Harsh Highs', values: {
      xover2: 2500, xover3: 7500, band1Ratio: 1, band2Ratio: 1,
      band3Threshold: -26, band3Ratio: 3,
      band4Threshold: -30, band4Gain: -1, band4Ratio: 4,
    } },
  ],
  readout: true,
  layout: { wide: true, columns: [['Output'], ['Limiter'], ['Options']] },
  // The lookahead counts only while both switches are on. Testing brickwall alone would not do,
  // because it can stay true while the limiter is off and its control is disabled.
  latency: ({ limiter, brickwall, limAttack }, rate) =>
    limiter && brickwall ? lookaheadFrames(limAttack, rate, 50) : 0,
});
