import { gainToDb } from '../../core/decibels';
import { roundTo } from '../../core/numbers';
import { defineEffect } from '../../effects/definition';
import {
  boolParam,
  choiceParam,
  decibelParam,
  frequencyParam,
  numberParam,
  percentParam,
  sectionParams,
} from '../../effects/params';

/** The definitions of generators. They have parameters, presets and dialogs like effects. */

const componentCount = 5;
export const toneComponents = Array.from({ length: componentCount }, (_, i) => i + 1);

const duration = (min: number, defaultValue: number) =>
  numberParam('duration', 'Duration', min, 3600, defaultValue, 's', {
    step: min,
    scale: 'log',
    section: 'Output',
  });

const pitch = (base: number) => [
  frequencyParam('base', 'Base Frequency', 1, 22000, base),
  numberParam('modulateBy', 'Modulation Depth', 0, 20000, 0, 'Hz', { step: 1 }),
  numberParam('modFreq', 'Modulation Rate', 0.1, 20000, 1, 'Hz', { step: 0.1, scale: 'log' }),
];

const component = (n: number) => {
  const section = 'Frequency Components';
  const level = roundTo(-gainToDb(n), 1);
  return [
    boolParam(`on${n}`, `Component ${n}`, n === 1, { section }),
    decibelParam(`amp${n}`, `Component ${n} Amplitude`, -120, 0, level, { section }),
    numberParam(`mul${n}`, `Component ${n} Multiplier`, 0.01, 64, n, '', { step: 0.01, section }),
  ];
};

/** Offered if there is a selection, which the new sound can replace. */
export const placementParam = choiceParam(
  'placement',
  'Placement',
  [
    { value: 'insert', label: 'Insert at Playhead' },
    { value: 'replace', label: 'Replace Selection' },
  ],
  'replace',
  { section: 'Output' },
);

export const tones = defineEffect({
  id: 'gen.tones',
  name: 'Generate Tones',
  group: 'Special',
  kind: null,
  params: [
    boolParam('sweep', 'Sweep Frequencies'),
    ...pitch(440),
    ...sectionParams('Sweep End', 'end', pitch(880)),
    choiceParam(
      'sweepCurve',
      'Sweep Curve',
      [
        { value: 'log', label: 'Logarithmic' },
        { value: 'linear', label: 'Linear' },
      ],
      'log',
      { section: 'Sweep End' },
    ),
    choiceParam(
      'waveform',
      'Shape',
      [
        { value: 'sine', label: 'Sine' },
        { value: 'triangle', label: 'Triangle' },
        { value: 'square', label: 'Square' },
        { value: 'sawtooth', label: 'Sawtooth' },
        { value: 'inverseSawtooth', label: 'Inverse Sawtooth' },
      ],
      'sine',
      { section: 'Waveform' },
    ),
    percentParam('symmetry', 'Symmetry', 50, { min: 1, max: 99, section: 'Waveform' }),
    ...toneComponents.flatMap(component),
    decibelParam('volume', 'Volume', -120, 0, -6, { section: 'Output' }),
    duration(0.01, 5),
    numberParam('startPhase', 'Start Phase', 0, 360, 0, 'deg', { step: 1, section: 'Advanced' }),
    numberParam('phaseOffset', 'Right Channel Phase Offset', -180, 180, 0, 'deg', {
      step: 1,
      section: 'Advanced',
    }),
    placementParam,
  ],
  // biome-ignore format: compact presets
  presets: [
    { name: 'Default', values: {} },
    { name: '1 kHz Reference at -18 dB', values: { base: 1000, volume: -18, duration: 10 } },
    { name: 'Rich Organ Tone', values: {
      base: 220, on2: true, on3: true, on4: true, on5: true, volume: -6, duration: 4,
    } },
    { name: 'Siren', values: {
      base: 800, modulateBy: 300, modFreq: 0.5, waveform: 'triangle', volume: -9, duration: 6,
    } },
    { name: 'Low Buzz', values: { base: 60, waveform: 'sawtooth', volume: -12, duration: 3 } },
    { name: 'Full Range Sweep', values: {
      sweep: true, base: 20, endBase: 20000, sweepCurve: 'log', volume: -12, duration: 20,
    } },
    { name: 'Narrow Pulse Train', values: {
      base: 100, waveform: 'square', symmetry: 10, volume: -12, duration: 3,
    } },
    { name: 'Stereo Phase Test (Quadrature)', values: {
      base: 1000, phaseOffset: 90, volume: -12, duration: 5,
    } },
    { name: 'Bell Partials', values: {
      base: 300, on2: true, amp2: -6, mul2: 2.76, on3: true, amp3: -10, mul3: 5.4, on4: true, amp4: -14,
      mul4: 8.93, volume: -9, duration: 3,
    } },
  ],
});

export type ToneValues = typeof tones.defaults;

export const noise = defineEffect({
  id: 'gen.noise',
  name: 'Generate Noise',
  group: 'Special',
  kind: null,
  params: [
    choiceParam(
      'color',
      'Color',
      [
        { value: 'white', label: 'White' },
        { value: 'pink', label: 'Pink' },
        { value: 'brown', label: 'Brown' },
        { value: 'grey', label: 'Grey' },
      ],
      'white',
    ),
    choiceParam(
      'style',
      'Style',
      [
        { value: 'independent', label: 'Independent Channels' },
        { value: 'mono', label: 'Mono (Same on All Channels)' },
        { value: 'inverse', label: 'Inverse (Right Is Inverted Left)' },
        { value: 'spatial', label: 'Spatial (Right Is Delayed Left)' },
      ],
      'independent',
    ),
    numberParam('delay', 'Delay', 0, 5000, 500, 'µs', { step: 1 }),
    percentParam('intensity', 'Intensity', 100),
    percentParam('dcOffset', 'DC Offset', 0, { min: -100 }),
    decibelParam('volume', 'Volume', -96, 0, -12, { section: 'Output' }),
    duration(0.01, 5),
    placementParam,
  ],
  presets: [
    { name: 'Default', values: {} },
    { name: 'Soft Pink Bed', values: { color: 'pink', volume: -30, duration: 30 } },
    { name: 'Brown Rumble', values: { color: 'brown', volume: -18, duration: 10 } },
    { name: 'Grey Masking Noise', values: { color: 'grey', volume: -24, duration: 30 } },
    {
      name: 'Wide Spatial Pink',
      values: { color: 'pink', style: 'spatial', delay: 700, volume: -18, duration: 10 },
    },
    { name: 'Mono Test Noise', values: { color: 'white', style: 'mono', volume: -20, duration: 10 } },
  ],
});

export type NoiseValues = typeof noise.defaults;

export const silence = defineEffect({
  id: 'gen.silence',
  name: 'Generate Silence',
  group: 'Special',
  kind: null,
  params: [duration(0.001, 1)],
});
