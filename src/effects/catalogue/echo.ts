import { dbToGain } from '../../core/decibels';
import { frequencyLabel, shortFrequencyLabel } from '../band-labels';
import { defineEffect } from '../definition';
import { boolParam, decibelParam, inSection, percentParam, timeParam } from '../params';
import { feedbackTailFrames } from '../tails';

const bands = ['eq0', 'eq1', 'eq2', 'eq3', 'eq4', 'eq5', 'eq6', 'eq7'] as const;

/** The values of the equalizer's gains, from 100 Hz to 12.8 kHz. */
function equalizer(...gains: readonly number[]) {
  return Object.fromEntries(bands.map((id, i) => [id, gains[i]]));
}

export const echo = defineEffect({
  id: 'echo',
  name: 'Echo',
  group: 'Delay and Echo',
  about:
    'Repeats the sound, each echo quieter than the last. The equalizer shapes every repeat again, so that echoes darken or thin out as they fade. Echo Bounce lets them alternate between the channels.',
  kind: 61,
  params: [
    ...inSection('Left Channel', [
      timeParam('leftDelay', 'Delay Time', 1, 5000, 300),
      percentParam('leftFeedback', 'Feedback', 40),
      percentParam('leftLevel', 'Echo Level', 60),
    ]),
    ...inSection('Right Channel', [
      timeParam('rightDelay', 'Delay Time', 1, 5000, 300),
      percentParam('rightFeedback', 'Feedback', 40),
      percentParam('rightLevel', 'Echo Level', 60),
    ]),
    boolParam('lock', 'Lock Left and Right', true),
    boolParam('bounce', 'Echo Bounce'),
    ...bands.map((id, i) =>
      decibelParam(id, frequencyLabel(100 * 2 ** i), -24, 15, 0, {
        section: 'Successive Echo Equalizer',
        short: shortFrequencyLabel(100 * 2 ** i),
      }),
    ),
    percentParam('dry', 'Dry Level', 100),
  ],
  enabledIf: {
    rightDelay: ({ lock }) => !lock,
    rightFeedback: ({ lock }) => !lock,
    rightLevel: ({ lock }) => !lock,
  },
  // biome-ignore format: compact presets
  presets: [
    { name: 'Default', values: {} },
    { name: 'Canyon Call', values: {
      leftDelay: 700, leftFeedback: 55, leftLevel: 50, bounce: true, ...equalizer(-2, 0, 0, 0, -1, -3, -6, -9),
    } },
    { name: 'Ping Pong Eighths', values: {
      leftDelay: 250, leftFeedback: 50, leftLevel: 55, bounce: true, ...equalizer(-3, 0, 0, 0, 0, 0, -2, -4),
    } },
    { name: 'Phone Line Repeats', values: {
      leftDelay: 380, leftFeedback: 45, ...equalizer(-24, -12, -3, 3, 3, -3, -12, -24),
    } },
    { name: 'Short Room Slap', values: {
      leftDelay: 75, leftFeedback: 12, leftLevel: 40, ...equalizer(0, 0, 0, 0, 0, -2, -4, -6),
    } },
    { name: 'Wide Offset Echoes', values: {
      leftDelay: 330, leftFeedback: 35, leftLevel: 50, rightDelay: 495, rightFeedback: 35, rightLevel: 50,
      lock: false, ...equalizer(0, 0, 0, 0, 0, -1, -3, -6),
    } },
  ],
  layout: {
    wide: true,
    columns: [['Left Channel', 'Right Channel'], ['Successive Echo Equalizer']],
    vertical: ['Successive Echo Equalizer'],
  },
  tail: (values, rate) => {
    const { lock, leftDelay, leftFeedback } = values;
    const delay = lock ? leftDelay : Math.max(leftDelay, values.rightDelay);
    const feedback = lock ? leftFeedback : Math.max(leftFeedback, values.rightFeedback);
    const boost = Math.max(0, ...bands.map((id) => values[id]));
    return feedbackTailFrames((delay * rate) / 1000, (feedback / 100) * dbToGain(boost), rate);
  },
});
