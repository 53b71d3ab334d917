/*
 * Declares a phaser through its parameters, presets and a fixed tail. An all-pass stage alters
 * phase and not level, so the notches appear where the shifted signal is added to the dry one, and
 * the mix matters as much as the depth.
 */
import { defineEffect } from '../definition';
import { decibelParam, frequencyParam, numberParam, percentParam } from '../params';

/**
 * Feedback ends at 90 % in both directions, short of the full loop gain at which the ringing would
 * no longer die away. Resonant Squelch goes close to it with 85 and lowers the output by 4 dB.
 */
export const phaser = defineEffect({
  id: 'phaser',
  name: 'Phaser',
  group: 'Modulation',
  about:
    'Sweeps a chain of all-pass stages, which carves moving notches into the sound: more stages, more notches. Negative feedback deepens the notches instead of the peaks.',
  kind: 72,
  params: [
    numberParam('stages', 'Stages', 2, 12, 8, '', { step: 1, control: 'select' }),
    percentParam('intensity', 'Intensity', 100),
    percentParam('depth', 'Depth', 70),
    frequencyParam('rate', 'Modulation Rate', 0.01, 10, 0.4, { step: 0.01 }),
    numberParam('phaseDiff', 'Phase Difference', -180, 180, 0, '°', { step: 1 }),
    frequencyParam('upperFreq', 'Upper Frequency', 20, 20000, 3000),
    percentParam('feedback', 'Feedback', 30, { min: -90, max: 90 }),
    percentParam('mix', 'Mix', 50, { ends: ['Dry', 'Wet'] }),
    decibelParam('gain', 'Output Gain', -20, 12, 0),
  ],
  // biome-ignore format: compact presets
  presets: [
    { name: 'Default', values: {} },
    { name: 'Classic Four Stage', values: { stages: 4, depth: 80, rate: 0.5, upperFreq: 2500, feedback: 0 } },
    { name: 'Deep Twelve Stage', values: {
      stages: 12, depth: 90, rate: 0.15, upperFreq: 6000, feedback: 50, gain: -2,
    } },
    { name: 'Stereo Spin', values: {
      stages: 6, intensity: 90, depth: 75, rate: 0.6, phaseDiff: 180, upperFreq: 4000, feedback: 25,
    } },
    { name: 'Resonant Squelch', values: {
      depth: 60, rate: 1.8, phaseDiff: 45, upperFreq: 2200, feedback: 85, mix: 55, gain: -4,
    } },
    { name: 'Slow Shimmer', values: {
      stages: 10, intensity: 60, depth: 50, rate: 0.07, phaseDiff: 90, upperFreq: 9000, feedback: 15, mix: 40,
    } },
  ],
  // A twentieth of a second whatever the settings, which is 2400 frames at 48000 Hz.
  tail: (_, rate) => 0.05 * rate,
});
