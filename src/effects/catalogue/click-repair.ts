import { clickThresholds } from '../clicks';
import { declickerSearch, eliminatorSearch } from '../declick/click-search';
import { declickRange } from '../declick/clicked-range';
import { detectContext } from '../declick/detect-clicks';
import { defineEffect } from '../definition';
import { boolParam, decibelParam, inSection, numberParam, percentParam } from '../params';

const runSize = numberParam('runSize', 'Maximum Run Size', 2, 250, 32, 'samples', { step: 1 });
const oversample = percentParam('oversample', 'Pop Oversamples', 50, { max: 300 });
const passes = numberParam('passes', 'Passes', 1, 5, 2, '', { step: 1 });

export const declicker = defineEffect({
  id: 'declicker',
  name: 'DeClicker',
  group: 'Diagnostics',
  about: 'Finds clicks and pops and rebuilds the audio under them from what lies around.',
  kind: null,
  params: [
    numberParam('sensitivity', 'Detection Sensitivity', 1, 100, 60, '', { step: 1 }),
    numberParam('discrimination', 'Discrimination', 0, 100, 30, '', { step: 1 }),
    runSize,
    oversample,
    passes,
    boolParam('bigPops', 'Repair Big Pops'),
  ],
  // biome-ignore format: compact presets
  presets: [
    { name: 'Light Crackle', values: { sensitivity: 70, discrimination: 20, runSize: 16, oversample: 30 } },
    { name: 'Old Record', values: { runSize: 48, oversample: 60, passes: 3, bigPops: true } },
    { name: 'Isolated Pops Only', values: {
      sensitivity: 40, discrimination: 70, runSize: 64, passes: 1, bigPops: true,
    } },
    { name: 'Digital Clicks', values: {
      sensitivity: 55, discrimination: 40, runSize: 8, oversample: 25, passes: 1,
    } },
  ],
  contextFrames: () => detectContext,
  run: (job) => declickRange(job, declickerSearch(job.values)),
});

const levelParam = <const Id extends string>(id: Id, label: string, value: number) =>
  decibelParam(id, label, -80, 0, value);

const strengthParam = <const Id extends string>(id: Id, label: string, value: number) =>
  numberParam(id, label, 0, 150, value, '', { step: 1 });

/** The sensitivity and discrimination of a preset, with the curves calculated from them. */
const thresholdValues = (sensitivity: number, discrimination: number) => ({
  sensitivity,
  discrimination,
  ...clickThresholds({ sensitivity, discrimination }),
});

const defaultThresholds = thresholdValues(60, 30);

export const clickPopEliminator = defineEffect({
  id: 'clickPopEliminator',
  name: 'Click/Pop Eliminator (process)',
  group: 'Noise Reduction / Restoration',
  about:
    'Finds clicks and pops and repairs those that stand out enough for the level around them, as the Detect and Reject curves say.',
  kind: null,
  params: [
    numberParam('sensitivity', 'Sensitivity', 1, 100, defaultThresholds.sensitivity, '', {
      step: 1,
      ends: ['Find Less', 'Find More'],
    }),
    numberParam('discrimination', 'Discrimination', 0, 400, defaultThresholds.discrimination, '', {
      step: 1,
      ends: ['Fix More', 'Fix Less'],
    }),
    ...inSection('Thresholds', [
      levelParam('levelMax', 'Maximum', -12),
      levelParam('levelAvg', 'Average', -24),
      levelParam('levelMin', 'Minimum', -50),
      strengthParam('detectMax', 'Detect (maximum)', defaultThresholds.detectMax),
      strengthParam('rejectMax', 'Reject (maximum)', defaultThresholds.rejectMax),
      strengthParam('detectAvg', 'Detect (average)', defaultThresholds.detectAvg),
      strengthParam('rejectAvg', 'Reject (average)', defaultThresholds.rejectAvg),
      strengthParam('detectMin', 'Detect (minimum)', defaultThresholds.detectMin),
      strengthParam('rejectMin', 'Reject (minimum)', defaultThresholds.rejectMin),
    ]),
    boolParam('verify', 'Second Level Verification (Reject Clicks)', true),
    ...inSection('Correction', [
      { ...runSize, label: 'Run Size', ends: ['Sparse', 'Dense'] },
      { ...oversample, label: 'Pop Oversamples Width' },
    ]),
    ...inSection('Advanced', [
      passes,
      boolParam('bigPops', 'Detect Big Pops'),
      boolParam('crackle', 'Ignore Light Crackle'),
    ]),
  ],
  // biome-ignore format: compact presets
  presets: [
    { name: 'Default', values: {} },
    { name: 'Light Crackle', values: { ...thresholdValues(70, 20), runSize: 16, oversample: 30 } },
    { name: 'Vinyl Clicks and Pops', values: {
      ...thresholdValues(60, 30), runSize: 48, oversample: 60, passes: 3, bigPops: true,
    } },
    { name: 'Isolated Pops Only', values: {
      ...thresholdValues(40, 70), runSize: 64, passes: 1, bigPops: true, crackle: true,
    } },
    { name: 'Digital Clicks', values: { ...thresholdValues(55, 40), runSize: 8, oversample: 25, passes: 1 } },
  ],
  contextFrames: () => detectContext,
  run: (job) => declickRange(job, eliminatorSearch(job.values)),
});
