import type { EffectValues } from '../../effects/params';
import type { AudioType } from './settings';

/** The sections of a record, in the order of their panels. */
export type AssistantTask =
  'loudness' | 'repair' | 'clarity' | 'creative' | 'duration' | 'ducking' | 'pan' | 'volume';

export const audioTypes: readonly {
  readonly id: AudioType;
  readonly label: string;
  readonly icon: string;
  readonly tasks: readonly AssistantTask[];
}[] = [
  {
    id: 'dialogue',
    label: 'Dialogue',
    icon: 'sa-dialogue',
    tasks: ['loudness', 'repair', 'clarity', 'creative', 'volume'],
  },
  { id: 'music', label: 'Music', icon: 'sa-music', tasks: ['loudness', 'duration', 'ducking', 'volume'] },
  { id: 'sfx', label: 'SFX', icon: 'sa-sfx', tasks: ['loudness', 'creative', 'pan', 'volume'] },
  {
    id: 'ambience',
    label: 'Ambience',
    icon: 'sa-ambience',
    tasks: ['loudness', 'creative', 'ducking', 'volume'],
  },
];

export interface AssistantChoice {
  /** The field that the choice is stored in. */
  readonly field: 'freq' | 'preset' | 'voice';
  readonly label: string;
  readonly options: readonly { readonly value: string | number; readonly label: string }[];
}

export interface AssistantItemInfo {
  readonly id: string;
  readonly label: string;
  readonly choice?: AssistantChoice;
  readonly hasAmount?: boolean;
  /** Of the amount. Absent: 0 to 10 in tenths. */
  readonly min?: number;
  readonly max?: number;
  readonly step?: number;
  readonly unit?: string;
}

export interface NamedValues {
  readonly id: string;
  readonly label: string;
  readonly values: EffectValues;
}

/** A high-pass, and what else makes the shape, as values of the parametric equalizer. */
export const assistantEqShapes: readonly NamedValues[] = [
  {
    id: 'podcast',
    label: 'Podcast Voice',
    values: {
      ...pass('hp', 80, 3),
      ...band(2, 250, -3, 1.2),
      ...band(4, 3200, 3, 0.9),
      ...shelf('hs', 10_000, 2),
    },
  },
  {
    id: 'warm',
    label: 'Warm Narrator',
    values: {
      ...pass('hp', 60, 3),
      ...shelf('ls', 160, 3),
      ...band(4, 4000, 1.5, 1),
      ...shelf('hs', 9000, -2),
    },
  },
  {
    id: 'present',
    label: 'Bright and Present',
    values: { ...pass('hp', 100, 3), ...band(3, 2500, 3, 0.8), ...shelf('hs', 8000, 4) },
  },
  { id: 'demud', label: 'Clear the Mud', values: { ...pass('hp', 90, 3), ...band(2, 300, -6, 1.4) } },
  {
    id: 'telephone',
    label: 'Telephone',
    values: { ...pass('hp', 400, 4), ...pass('lp', 3200, 4), ...band(3, 1500, 4, 1.2) },
  },
  {
    id: 'radio',
    label: 'Old Radio',
    values: { ...pass('hp', 250, 3), ...pass('lp', 5000, 3), ...band(3, 1800, 5, 0.7) },
  },
];

/** As values of the studio reverb. */
export const assistantReverbSpaces: readonly NamedValues[] = [
  { id: 'room', label: 'Small Room', values: space(20, 500, 65, 80, 9000, 120, 55, 70) },
  { id: 'studio', label: 'Bright Studio', values: space(30, 800, 55, 100, 14_000, 100, 25, 80) },
  { id: 'hall', label: 'Concert Hall', values: space(80, 2600, 40, 100, 7000, 60, 60, 90) },
  { id: 'church', label: 'Stone Church', values: space(100, 5000, 30, 100, 6000, 50, 45, 100) },
  { id: 'outdoor', label: 'Open Air', values: space(60, 300, 85, 100, 6000, 150, 80, 30) },
];

export const loudnessTargets: readonly { readonly value: number; readonly label: string }[] = [
  { value: -23, label: 'Broadcast (-23 LUFS)' },
  { value: -24, label: 'US Broadcast (-24 LKFS)' },
  { value: -16, label: 'Podcast (-16 LUFS)' },
  { value: -14, label: 'Streaming (-14 LUFS)' },
  { value: -18, label: 'Quiet Bed (-18 LUFS)' },
  { value: -26, label: 'Background (-26 LUFS)' },
];

export const assistantWidthItem: AssistantItemInfo = {
  id: 'width',
  label: 'Stereo Width',
  min: 0,
  max: 300,
  step: 1,
  unit: '%',
};

export const assistantTaskItems: Readonly<
  Record<
    AssistantTask,
    { readonly label: string; readonly hasToggle: boolean; readonly items: readonly AssistantItemInfo[] }
  >
> = {
  loudness: { label: 'Loudness', hasToggle: true, items: [] },
  repair: {
    label: 'Repair Sound',
    hasToggle: true,
    items: [
      { id: 'noise', label: 'Reduce Noise' },
      { id: 'rumble', label: 'Reduce Rumble' },
      {
        id: 'hum',
        label: 'DeHum',
        choice: {
          field: 'freq',
          label: 'Hum frequency',
          options: [
            { value: 50, label: '50 Hz' },
            { value: 60, label: '60 Hz' },
          ],
        },
      },
      { id: 'ess', label: 'DeEss' },
      { id: 'reverb', label: 'Reduce Reverb' },
    ],
  },
  clarity: {
    label: 'Clarity',
    hasToggle: true,
    items: [
      { id: 'dynamics', label: 'Dynamics' },
      { id: 'eq', label: 'EQ', choice: presetChoice('EQ shape', assistantEqShapes) },
      {
        id: 'enhance',
        label: 'Enhance Speech',
        hasAmount: false,
        choice: {
          field: 'voice',
          label: 'Voice',
          options: [
            { value: 'male', label: 'Male Voice' },
            { value: 'female', label: 'Female Voice' },
          ],
        },
      },
    ],
  },
  creative: {
    label: 'Creative',
    hasToggle: true,
    items: [{ id: 'reverb', label: 'Reverb', choice: presetChoice('Reverb space', assistantReverbSpaces) }],
  },
  duration: { label: 'Duration', hasToggle: true, items: [] },
  ducking: { label: 'Ducking', hasToggle: true, items: [] },
  pan: { label: 'Pan', hasToggle: true, items: [] },
  volume: { label: 'Clip Volume', hasToggle: false, items: [] },
};

export function assistantItemsOf(type: AudioType, task: AssistantTask): readonly AssistantItemInfo[] {
  const { items } = assistantTaskItems[task];
  return type === 'ambience' && task === 'creative' ? [...items, assistantWidthItem] : items;
}

function presetChoice(label: string, presets: readonly NamedValues[]): AssistantChoice {
  return {
    field: 'preset',
    label,
    options: presets.map((preset) => ({ value: preset.id, label: preset.label })),
  };
}

function pass(side: 'hp' | 'lp', frequency: number, slope: number): EffectValues {
  return { [`${side}On`]: true, [`${side}Freq`]: frequency, [`${side}Slope`]: slope };
}

function shelf(side: 'ls' | 'hs', frequency: number, gain: number): EffectValues {
  return { [`${side}On`]: true, [`${side}Freq`]: frequency, [`${side}Gain`]: gain };
}

function band(n: number, frequency: number, gain: number, q: number): EffectValues {
  return { [`band${n}On`]: true, [`band${n}Freq`]: frequency, [`band${n}Gain`]: gain, [`band${n}Q`]: q };
}

function space(...values: readonly number[]): EffectValues {
  const names = ['roomSize', 'decay', 'early', 'width', 'hfCut', 'lfCut', 'damping', 'diffusion'];
  return Object.fromEntries(names.map((name, index) => [name, values[index]]));
}
