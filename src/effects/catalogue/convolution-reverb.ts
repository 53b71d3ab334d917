import type { ChainData } from '../../engine/mix/chain';
import { defineEffect, type EffectDataContext } from '../definition';
import { reverbImpulseBlob, reverbImpulseLength } from '../impulses/reverb-impulse';
import { type ImpulseValues, roomPresets } from '../impulses/rooms';
import { choiceParam, decibelParam, inSection, percentParam, type TextParam, timeParam } from '../params';

/** The first partition of the convolution, in frames, which is its latency. */
const latency = () => 256;

const impulses = [...roomPresets.map(({ label }) => label), 'Loaded Impulse'];

/** The name of the file for "Loaded Impulse". */
const impulseName: TextParam<'impulseName'> = {
  id: 'impulseName',
  label: 'Loaded Impulse File',
  type: 'text',
  default: '',
  hidden: true,
};

function data(values: ImpulseValues, { rate }: EffectDataContext): ChainData[] {
  const { id, ir } = reverbImpulseBlob(values, rate);
  return [{ slot: 0, id, values: ir }];
}

function tail(values: ImpulseValues & { readonly preDelay: number }, rate: number): number {
  return reverbImpulseLength(values, rate) + Math.round((values.preDelay * rate) / 1000);
}

export const convolutionReverb = defineEffect({
  id: 'convolutionReverb',
  name: 'Convolution Reverb',
  group: 'Reverb',
  kind: 83,
  params: [
    choiceParam('impulse', 'Impulse', impulses, 2),
    percentParam('mix', 'Mix', 35),
    percentParam('roomSize', 'Room Size', 100, { min: 10, max: 200 }),
    percentParam('dampLF', 'Damping LF', 0),
    percentParam('dampHF', 'Damping HF', 30),
    timeParam('preDelay', 'Pre-Delay', 0, 500, 0),
    percentParam('width', 'Width', 100, { max: 300 }),
    decibelParam('gain', 'Gain', -24, 18, 0),
    percentParam('centerSend', 'Center Send', 100, { hidden: true }),
    percentParam('centerWet', 'Center Wet Level', 50, { hidden: true }),
    percentParam('balance', 'Left/Right Balance', 0, { min: -100, hidden: true }),
    impulseName,
  ],
  // biome-ignore format: compact presets
  presets: [
    { name: 'Default', values: {} },
    { name: 'Intimate Room', values: { impulse: 0, mix: 25, dampLF: 10, dampHF: 40, width: 90 } },
    { name: 'Orchestral Hall', values: {
      impulse: 3, mix: 30, roomSize: 110, dampHF: 35, preDelay: 18, width: 120,
    } },
    { name: 'Vintage Plate Vocals', values: {
      impulse: 5, mix: 28, roomSize: 90, dampLF: 30, dampHF: 20, preDelay: 25, width: 110,
    } },
    { name: 'Stone Cathedral', values: {
      impulse: 4, mix: 40, roomSize: 120, dampHF: 50, preDelay: 30, width: 130, gain: -1,
    } },
    { name: 'Tight Chamber Drums', values: { impulse: 6, mix: 22, roomSize: 70, dampLF: 20, dampHF: 25 } },
  ],
  latency,
  tail,
  data,
});

/** Has the same kernel as the Convolution Reverb. In a 5.1 chain, it processes all channels. */
export const surroundReverb = defineEffect({
  id: 'surroundReverb',
  name: 'Surround Reverb',
  group: 'Reverb',
  kind: 83,
  params: [
    choiceParam('impulse', 'Impulse', impulses, 4, { section: 'Reverb Settings' }),
    percentParam('mix', 'Mix', 100, { section: 'Output' }),
    ...inSection('Reverb Settings', [
      percentParam('roomSize', 'Room Size', 100, { min: 10, max: 200 }),
      percentParam('dampLF', 'Damping LF', 70),
      percentParam('dampHF', 'Damping HF', 73),
      timeParam('preDelay', 'Pre-Delay', 0, 100, 0),
      percentParam('width', 'Front Width', 100, { max: 300 }),
    ]),
    decibelParam('gain', 'Gain', -18, 18, 0, { section: 'Output' }),
    percentParam('centerSend', 'Center', 100, { section: 'Input' }),
    ...inSection('Output', [
      percentParam('centerWet', 'Center Wet Level', 50),
      percentParam('balance', 'Left/Right Balance', 0, { min: -100 }),
    ]),
    impulseName,
    percentParam('lfeSend', 'LFE', 0, { section: 'Input' }),
    percentParam('surroundWidth', 'Surround Width', 100, { max: 300, section: 'Reverb Settings' }),
    percentParam('fbBalance', 'Front/Back Balance', 0, { min: -100, section: 'Output' }),
  ],
  presets: [
    { name: 'Default', values: {} },
    {
      name: 'Wide Hall Around Dialogue',
      values: { impulse: 3, mix: 35, width: 180, centerSend: 40, centerWet: 30 },
    },
    {
      name: 'Room Behind the Listener',
      values: { impulse: 1, mix: 45, roomSize: 80, width: 250, centerWet: 20 },
    },
    { name: 'Stage Left Ambience', values: { impulse: 6, mix: 40, width: 120, balance: -60 } },
    { name: 'Centered Plate', values: { impulse: 5, mix: 30, width: 60, centerWet: 80 } },
  ],
  surround: true,
  latency,
  tail,
  data,
});
