/*
 * Declares a mastering chain of equalizer, reverb, exciter, widener, loudness maximizer and output
 * gain, with its presets. Beside the parameters it supplies three calculations that depend on the
 * sample rate: the delay of the chain, the length of its tail and the curve of the equalizer. They
 * are pure functions of the values and the rate and share no state.
 */
import { defineEffect } from '../definition';
import { shelfPeakResponseDb } from '../filter-design';
import {
  boolParam,
  choiceParam,
  decibelParam,
  frequencyParam,
  inSection,
  percentParam,
  qParam,
} from '../params';

/** The latency of the exciter's oversampling filters, in frames. */
const oversamplingFrames = 23;

/**
 * The Q parameters of the shelves stand at the end of the list but name the Equalizer section
 * again, so one section is built from two places. The latency is the oversampling delay plus the
 * lookahead less one frame: at 48000 Hz that is 23 + 240 - 1 = 262. The lower bound of 1 keeps the
 * lookahead term from going negative at very low rates.
 */
export const mastering = defineEffect({
  id: 'mastering',
  name: 'Mastering',
  group: 'Special',
  kind: 93,
  params: [
    ...inSection('Equalizer', [
      boolParam('lowShelfOn', 'Low Shelf', true),
      frequencyParam('lowShelfFreq', 'Low Shelf Frequency', 20, 2000, 100),
      decibelParam('lowShelfGain', 'Low Shelf Gain', -15, 15, 0),
      boolParam('peakOn', 'Peak', true),
      frequencyParam('peakFreq', 'Peak Frequency', 20, 20000, 1000),
      decibelParam('peakGain', 'Peak Gain', -15, 15, 0),
      qParam('peakQ', 'Peak Q', 0.1, 10, 1),
      boolParam('highShelfOn', 'High Shelf', true),
      frequencyParam('highShelfFreq', 'High Shelf Frequency', 1000, 20000, 8000),
      decibelParam('highShelfGain', 'High Shelf Gain', -15, 15, 0),
    ]),
    percentParam('reverb', 'Reverb', 0, { section: 'Reverb' }),
    ...inSection('Exciter', [
      choiceParam('exciterMode', 'Exciter Mode', ['Retro', 'Tape', 'Tube']),
      percentParam('exciter', 'Exciter', 0),
    ]),
    percentParam('width', 'Widener', 0, { min: -100, section: 'Widener' }),
    percentParam('loudness', 'Loudness Maximizer', 0, { section: 'Loudness Maximizer' }),
    decibelParam('output', 'Output Gain', -30, 18, 0),
    ...inSection('Equalizer', [
      qParam('lowShelfQ', 'Low Shelf Q', 0.1, 10, 0.71),
      qParam('highShelfQ', 'High Shelf Q', 0.1, 10, 0.71),
    ]),
  ],
  // biome-ignore format: compact presets
  presets: [
    { name: 'Flat', values: {} },
    { name: 'Gentle Polish', values: {
      lowShelfGain: 1.5, peakFreq: 3000, peakGain: 1, highShelfFreq: 10000, highShelfGain: 2, exciter: 15,
      width: 10, loudness: 30,
    } },
    { name: 'Radio Ready', values: {
      lowShelfFreq: 80, lowShelfGain: -2, peakFreq: 2500, peakGain: 2, peakQ: 0.8, highShelfGain: 2,
      exciterMode: 1, exciter: 25, loudness: 70,
    } },
    { name: 'Warm Vintage', values: {
      lowShelfFreq: 150, lowShelfGain: 2, peakFreq: 4000, peakGain: -1.5, highShelfFreq: 9000, highShelfGain: -2,
      exciterMode: 2, exciter: 30, loudness: 25,
    } },
    { name: 'Wide and Airy', values: {
      highShelfFreq: 12000, highShelfGain: 3, reverb: 15, exciterMode: 1, exciter: 20, width: 40, loudness: 20,
    } },
    { name: 'Podcast Finish', values: {
      lowShelfFreq: 90, lowShelfGain: -4, peakFreq: 300, peakGain: -2, peakQ: 1.2, highShelfFreq: 6000,
      highShelfGain: 2, width: -100, loudness: 50,
    } },
    { name: 'Loud and Bright', values: {
      lowShelfGain: 2, peakFreq: 3500, peakGain: 1.5, highShelfGain: 3, exciter: 35, width: 15, loudness: 100,
    } },
  ],
  // The lookahead of the maximizer is 5 ms.
  latency: (_, rate) => oversamplingFrames + Math.max(1, Math.round(rate / 200)) - 1,
  // Two seconds in frames, so 96000 at 48000 Hz. With the reverb at 0 no tail is requested,
  // whatever the other stages are set to.
  tail: ({ reverb }, rate) => (reverb > 0 ? 2 * rate : 0),
  // The result is in dB and covers the three equalizer bands alone. The output gain, exciter and
  // maximizer do not move the curve.
  response: (values, frequencies, rate) => {
    const { lowShelfOn, lowShelfFreq, lowShelfGain, lowShelfQ, peakOn, peakFreq, peakGain, peakQ } = values;
    const { highShelfOn, highShelfFreq, highShelfGain, highShelfQ } = values;
    // Filters in series multiply their gains, which in dB is a sum. A band that is off adds 0 dB
    // and so leaves the others as they are; two bands of 1.5 and 2 dB at some frequency give 3.5
    // dB there.
    return Float32Array.from(
      frequencies,
      (f) =>
        (lowShelfOn ? shelfPeakResponseDb('low', lowShelfFreq, lowShelfGain, lowShelfQ, f, rate) : 0) +
        (peakOn ? shelfPeakResponseDb('peak', peakFreq, peakGain, peakQ, f, rate) : 0) +
        (highShelfOn ? shelfPeakResponseDb('high', highShelfFreq, highShelfGain, highShelfQ, f, rate) : 0),
    );
  },
});
