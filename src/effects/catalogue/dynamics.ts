import { defineEffect } from '../definition';
import { compressionGainDb, expansionGainDb } from '../level-curve';
import { boolParam, choiceParam, decibelParam, inSection, ratioParam, timeParam } from '../params';

export const dynamics = defineEffect({
  id: 'dynamics',
  name: 'Dynamics',
  group: 'Amplitude and Compression',
  about:
    'A channel strip for levels. The gate closes on quiet passages, compressor and expander share one level detector, and the limiter holds the result under its threshold.',
  kind: 32,
  params: [
    ...inSection('AutoGate', [
      boolParam('gateOn', 'AutoGate'),
      decibelParam('gateThreshold', 'Gate Threshold', -80, 0, -50, { short: 'Threshold' }),
      timeParam('gateAttack', 'Gate Attack', 0.1, 100, 2, { short: 'Attack' }),
      timeParam('gateRelease', 'Gate Release', 1, 2000, 200, { short: 'Release' }),
      timeParam('gateHold', 'Gate Hold', 0, 1000, 50, { short: 'Hold' }),
    ]),
    ...inSection('Compressor', [
      boolParam('compOn', 'Compressor', true),
      decibelParam('threshold', 'Compressor Threshold', -60, 0, -20, { short: 'Threshold' }),
      ratioParam('ratio', 'Compressor Ratio', 3, { short: 'Ratio' }),
      decibelParam('knee', 'Compressor Knee', 0, 24, 6, { short: 'Knee' }),
    ]),
    ...inSection('Expander', [
      boolParam('expOn', 'Expander'),
      decibelParam('expThreshold', 'Expander Threshold', -80, 0, -45, { short: 'Threshold' }),
      ratioParam('expRatio', 'Expander Ratio', 2, { short: 'Ratio' }),
    ]),
    ...inSection('Limiter', [
      boolParam('limOn', 'Limiter'),
      decibelParam('limThreshold', 'Limiter Threshold', -30, 0, -1, { short: 'Threshold' }),
    ]),
    ...inSection('Compressor', [
      timeParam('attack', 'Attack Time', 0.1, 500, 5, { short: 'Attack' }),
      timeParam('release', 'Release Time', 1, 5000, 150, { short: 'Release' }),
    ]),
    ...inSection('Settings', [
      choiceParam('detection', 'Detection', ['Peak', 'RMS']),
      boolParam('link', 'Link Channels', true),
    ]),
    decibelParam('makeup', 'Make-up Gain', -30, 30, 0, { section: 'Compressor', short: 'Make-up' }),
    timeParam('limRelease', 'Limiter Release', 1, 1000, 60, { section: 'Limiter', short: 'Release' }),
  ],
  // biome-ignore format: compact presets
  presets: [
    { name: 'Default', values: {} },
    { name: 'Clean Up Room Noise', values: {
      gateOn: true, gateThreshold: -48, gateAttack: 1, gateRelease: 250, gateHold: 80, threshold: -22, ratio: 2.5,
    } },
    { name: 'Broadcast Voice', values: {
      gateOn: true, gateThreshold: -55, threshold: -24, ratio: 4, knee: 8, limOn: true, attack: 3, release: 120,
      detection: 1, makeup: 6,
    } },
    { name: 'Tight Drums', values: {
      gateOn: true, gateThreshold: -35, gateAttack: 0.2, gateRelease: 60, gateHold: 20, threshold: -18, ratio: 4,
      attack: 15, release: 80,
    } },
    { name: 'Soft Expansion', values: {
      compOn: false, expOn: true, expThreshold: -40, expRatio: 1.8, release: 300,
    } },
    { name: 'Leveled and Limited', values: {
      threshold: -26, knee: 10, limOn: true, limThreshold: -3, detection: 1, makeup: 8,
    } },
  ],
  readout: true,
  layout: {
    wide: true,
    columns: [['AutoGate'], ['Compressor'], ['Expander', 'Limiter']],
    knobs: ['AutoGate', 'Compressor', 'Expander', 'Limiter'],
    meters: {
      AutoGate: [{ index: 0, label: 'Open', kind: 'gate' }],
      Compressor: [{ index: 1, label: 'Reduction', kind: 'gr', min: -24 }],
      Expander: [{ index: 2, label: 'Reduction', kind: 'gr', min: -36 }],
      Limiter: [{ index: 3, label: 'Limiting', kind: 'gr', min: -12 }],
    },
  },
  transfer: (values, level) => {
    if (values.gateOn && level < values.gateThreshold) return Number.NEGATIVE_INFINITY;
    const { compOn, threshold, ratio, knee, expOn, expThreshold, expRatio, limOn, limThreshold } = values;
    const compressed = compOn ? compressionGainDb(level, threshold, ratio, knee) : 0;
    const expanded = expOn ? expansionGainDb(level, expThreshold, expRatio, 3) : 0;
    const result = level + compressed + expanded + values.makeup;
    return limOn ? Math.min(result, limThreshold) : result;
  },
});
