import { defineEffect } from '../definition';
import { choiceParam, frequencyParam, percentParam } from '../params';
import { feedbackTailFrames } from '../tails';

/** The maximum delay of each mode, and the share of the intensity that is fed back. */
const loops = [
  { ms: 26, share: 0.5 },
  { ms: 5.8, share: 1 },
];

export const chorusFlanger = defineEffect({
  id: 'chorusFlanger',
  name: 'Chorus/Flanger',
  group: 'Modulation',
  about:
    'A chorus or flanger with few controls: Speed sets the sweep, Width its depth and Intensity the feedback. Transience brings out attacks.',
  kind: 73,
  params: [
    choiceParam('mode', 'Mode', ['Chorus', 'Flanger']),
    frequencyParam('speed', 'Speed', 0.05, 10, 0.8, { step: 0.01 }),
    percentParam('width', 'Width', 50),
    percentParam('intensity', 'Intensity', 30),
    percentParam('transience', 'Transience', 0),
    percentParam('mix', 'Mix', 50, { ends: ['Dry', 'Wet'] }),
  ],
  presets: [
    { name: 'Default', values: {} },
    { name: 'Soft Chorus', values: { speed: 0.5, width: 40, intensity: 10, mix: 40 } },
    { name: 'Wide Flange', values: { mode: 1, speed: 0.25, width: 90, intensity: 60 } },
    { name: 'Quick Vibrato Sheen', values: { speed: 5, width: 25, intensity: 0, mix: 60 } },
    { name: 'Punchy Attack Chorus', values: { speed: 1.2, width: 60, intensity: 20, transience: 80 } },
  ],
  tail: ({ mode, intensity }, rate) => {
    const { ms, share } = loops[mode];
    return feedbackTailFrames((ms * rate) / 1000, (0.9 * share * intensity) / 100, rate);
  },
});
