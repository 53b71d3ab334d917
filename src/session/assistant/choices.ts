import type { parametricEq } from '../../effects/catalogue/parametric-eq';
import type { studioReverb } from '../../effects/catalogue/studio-reverb';
import type { EffectValues } from '../../effects/params';
import type { AudioType } from './settings';

/** The sections of the Sound Assistant, in the order of the panel. */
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
  /** The field of `AssistantItem` that stores the choice. */
  readonly field: 'freq' | 'preset' | 'voice';
  readonly label: string;
  readonly options: readonly { readonly value: string | number; readonly label: string }[];
}

export interface AssistantItemInfo {
  readonly id: string;
  readonly label: string;
  readonly choice?: AssistantChoice;
  readonly hasAmount?: boolean;
  /** The range of the amount. Absent: 0 to 10 in steps of 0.1. */
  readonly min?: number;
  readonly max?: number;
  readonly step?: number;
  readonly unit?: string;
}

/** A named set of effect parameters. */
export interface NamedValues<Values = EffectValues> {
  readonly id: string;
  readonly label: string;
  readonly values: Partial<Values>;
}

/** Equalizer curves. */
// biome-ignore format: a band a line
export const assistantEqShapes: readonly NamedValues<typeof parametricEq.defaults>[] = [
  { id: 'podcast', label: 'Podcast Voice', values: {
    hpOn: true, hpFreq: 80, hpSlope: 3,
    band2On: true, band2Freq: 250, band2Gain: -3, band2Q: 1.2,
    band4On: true, band4Freq: 3200, band4Gain: 3, band4Q: 0.9,
    hsOn: true, hsFreq: 10_000, hsGain: 2,
  } },
  { id: 'warm', label: 'Warm Narrator', values: {
    hpOn: true, hpFreq: 60, hpSlope: 3,
    lsOn: true, lsFreq: 160, lsGain: 3,
    band4On: true, band4Freq: 4000, band4Gain: 1.5, band4Q: 1,
    hsOn: true, hsFreq: 9000, hsGain: -2,
  } },
  { id: 'present', label: 'Bright and Present', values: {
    hpOn: true, hpFreq: 100, hpSlope: 3,
    band3On: true, band3Freq: 2500, band3Gain: 3, band3Q: 0.8,
    hsOn: true, hsFreq: 8000, hsGain: 4,
  } },
  { id: 'demud', label: 'Clear the Mud', values: {
    hpOn: true, hpFreq: 90, hpSlope: 3,
    band2On: true, band2Freq: 300, band2Gain: -6, band2Q: 1.4,
  } },
  { id: 'telephone', label: 'Telephone', values: {
    hpOn: true, hpFreq: 400, hpSlope: 4,
    lpOn: true, lpFreq: 3200, lpSlope: 4,
    band3On: true, band3Freq: 1500, band3Gain: 4, band3Q: 1.2,
  } },
  { id: 'radio', label: 'Old Radio', values: {
    hpOn: true, hpFreq: 250, hpSlope: 3,
    lpOn: true, lpFreq: 5000, lpSlope: 3,
    band3On: true, band3Freq: 1800, band3Gain: 5, band3Q: 0.7,
  } },
];

export const assistantReverbSpaces: readonly NamedValues<typeof studioReverb.defaults>[] = [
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

function space(...values: readonly number[]): Partial<typeof studioReverb.defaults> {
  const [roomSize, decay, early, width, hfCut, lfCut, damping, diffusion] = values;
  return { roomSize, decay, early, width, hfCut, lfCut, damping, diffusion };
}
