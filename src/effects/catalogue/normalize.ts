/*
 * Declares the normalizer, whose scaling and offset correction are two independent switches
 * handled by normalizeLevel. The target is kept as two parameters, one for each unit, and the
 * conditions under enabledIf decide which of them the user can edit.
 */
import { defineEffect } from '../definition';
import { boolParam, choiceParam, decibelParam, percentParam } from '../params';
import { normalizeLevel } from '../processes/normalize';

/**
 * The normalizeTo switch is declared late, and its order of -1 moves it ahead of the settings it
 * controls. Since the unit defaults to percent, a dB preset must set unit to 0 as well as
 * targetDb.
 */
export const normalize = defineEffect({
  id: 'normalize',
  name: 'Normalize',
  group: 'Amplitude and Compression',
  about:
    'Scales the selection so that its loudest peak reaches the target. Equal normalization keeps the balance between channels. DC Bias Adjust measures the offset of each channel and moves it to the set amount, with or without normalizing: 0 % centers the waveform.',
  kind: null,
  params: [
    choiceParam('unit', 'Normalize To', ['dB', '%'], 1),
    percentParam('targetPercent', 'Target (%)', 100, {
      min: 1,
      max: 200,
      step: 0.1,
    }),
    decibelParam('targetDb', 'Target (dB)', -60, 6, 0),
    boolParam('equal', 'Normalize All Channels Equally', true),
    boolParam('removeDc', 'DC Bias Adjust'),
    boolParam('normalizeTo', 'Normalize To', true, { order: -1 }),
    percentParam('dcAmount', 'DC Bias', 0, {
      min: -50,
      max: 50,
      step: 0.1,
    }),
  ],
  enabledIf: {
    unit: ({ normalizeTo }) => normalizeTo,
    // The unit is an index into its two labels: 1 is percent and 0 is dB, so at most one target is
    // enabled.
    targetPercent: ({ normalizeTo, unit }) => normalizeTo && unit === 1,
    targetDb: ({ normalizeTo, unit }) => normalizeTo && unit === 0,
    equal: ({ normalizeTo }) => normalizeTo,
    // Depends on its own switch, so the offset can be set with normalizing turned off.
    dcAmount: ({ removeDc }) => removeDc,
  },
  presets: [
    { name: 'Full Scale', values: {} },
    { name: 'Peak -1 dB', values: { unit: 0, targetDb: -1 } },
    { name: 'Peak -3 dB with DC Removal', values: { unit: 0, targetDb: -3, removeDc: true } },
    { name: 'Half Scale', values: { targetPercent: 50 } },
    {
      name: 'Balance Channels to -0.5 dB',
      values: { unit: 0, targetDb: -0.5, equal: false, removeDc: true },
    },
  ],
  run: normalizeLevel,
});
