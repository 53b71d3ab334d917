import { defineEffect } from '../definition';
import { boolParam, decibelParam, inSection, percentParam, timeParam } from '../params';

export const speechVolumeLeveler = defineEffect({
  id: 'speechVolumeLeveler',
  name: 'Speech Volume Leveler',
  group: 'Amplitude and Compression',
  about:
    'Brings speech to the target level, slowly enough to sound natural. Passages further below the target than the dynamic range count as background and are left alone, unless Boost Low Signals is on.',
  kind: 36,
  params: [
    decibelParam('target', 'Target Volume Level', -40, 0, -18),
    percentParam('amount', 'Leveling Amount', 60),
    ...inSection('Advanced', [
      boolParam('gate', 'Noise Gate', true),
      decibelParam('gateThreshold', 'Noise Gate Threshold', -80, -20, -50),
      timeParam('attack', 'Attack Time', 10, 2000, 300),
      timeParam('release', 'Release Time', 100, 10000, 1500),
      decibelParam('maxBoost', 'Maximum Boost', 0, 36, 15),
      decibelParam('maxCut', 'Maximum Cut', 0, 36, 15),
    ]),
    decibelParam('dynamicRange', 'Target Dynamic Range', 10, 80, 45, { step: 1 }),
    boolParam('boostLow', 'Boost Low Signals'),
  ],
  // Long enough for an error below 1 dB with most voices. Longer: more processing time for little benefit.
  preRoll: ({ release }, rate) => Math.min(5, (2 * release) / 1000) * rate,
  enabledIf: { gateThreshold: ({ gate }) => gate, dynamicRange: ({ boostLow }) => !boostLow },
  // biome-ignore format: compact presets
  presets: [
    { name: 'Default', values: {} },
    { name: 'Podcast Conversation', values: {
      target: -16, amount: 75, gateThreshold: -48, attack: 250, release: 1200,
    } },
    { name: 'Quiet Lecture Room', values: { amount: 90, gateThreshold: -55, release: 2000, maxBoost: 24 } },
    { name: 'Light Touch', values: { target: -20, amount: 35, attack: 500, release: 2500 } },
    { name: 'Phone Interview', values: {
      target: -16, amount: 80, gateThreshold: -42, attack: 200, release: 900, maxBoost: 20,
    } },
  ],
  layout: { collapsed: ['Advanced'] },
});
