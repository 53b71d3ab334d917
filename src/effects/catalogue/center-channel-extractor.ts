import { defineEffect } from '../definition';
import {
  choiceParam,
  decibelParam,
  frequencyParam,
  inSection,
  numberParam,
  percentParam,
  sizeParam,
  timeParam,
} from '../params';

/** The frequency ranges by their option. The last option, Custom, has none here. */
const bands = [
  { label: 'Full Spectrum', low: 0, high: Number.POSITIVE_INFINITY },
  { label: 'Male Voice', low: 80, high: 8000 },
  { label: 'Female Voice', low: 150, high: 10000 },
  { label: 'Bass', low: 20, high: 250 },
];

export const centerChannelExtractor = defineEffect({
  id: 'centerChannelExtractor',
  name: 'Center Channel Extractor',
  group: 'Stereo Imagery',
  kind: 111,
  params: [
    choiceParam('target', 'Extract Audio From', ['Center', 'Left', 'Right', 'Surround', 'Custom']),
    choiceParam('range', 'Frequency Range', [...bands.map(({ label }) => label), 'Custom']),
    frequencyParam('lowFreq', 'Custom Low', 20, 20000, 100),
    frequencyParam('highFreq', 'Custom High', 20, 20000, 8000),
    ...inSection('Levels', [
      decibelParam('centerLevel', 'Center Channel Level', -48, 40, 0),
      decibelParam('sideLevel', 'Side Channel Levels', -48, 40, 0),
    ]),
    ...inSection('Discrimination', [
      percentParam('bleed', 'Crossover Bleed', 20),
      numberParam('phaseDisc', 'Phase Discrimination', 0, 180, 10, 'deg', { step: 0.5 }),
      decibelParam('ampDisc', 'Amplitude Discrimination', 0, 20, 3),
      percentParam('decay', 'Spectral Decay Rate', 70, { max: 99 }),
    ]),
    sizeParam('fftSize', 'FFT Size', [1024, 2048, 4096, 8192, 16384], 4096, { section: 'Advanced' }),
    ...inSection('Custom Position', [
      numberParam('phaseAngle', 'Phase Angle', -360, 360, 0, 'deg', { step: 1 }),
      percentParam('pan', 'Pan', 0, { min: -100 }),
      timeParam('delay', 'Delay', -5, 5, 0, { step: 0.01 }),
    ]),
  ],
  presets: [
    { name: 'Remove Lead Vocal', values: { centerLevel: -48, range: 4, lowFreq: 120, highFreq: 9000 } },
    { name: 'Isolate Lead Vocal', values: { sideLevel: -48, range: 4, highFreq: 10000 } },
    { name: 'Karaoke Male Voice', values: { centerLevel: -48, range: 1 } },
    { name: 'Karaoke Female Voice', values: { centerLevel: -48, range: 2 } },
    { name: 'Lift the Center', values: { centerLevel: 4, sideLevel: -2 } },
    { name: 'Extract Out of Phase', values: { target: 3, sideLevel: -48, phaseDisc: 20 } },
    { name: 'Keep Bass Center Only', values: { range: 3, sideLevel: -48 } },
    { name: 'Remove a Half-Right Source', values: { target: 4, pan: 50, centerLevel: -48 } },
  ],
  latency: ({ fftSize }) => fftSize,
});

/** The frequency range of the extractor in Hz. */
export function extractorBand(
  { lowFreq, highFreq, range }: typeof centerChannelExtractor.defaults,
  rate: number,
): [low: number, high: number] {
  const custom = [lowFreq, highFreq];
  const { low, high } = bands[range] ?? { low: Math.min(...custom), high: Math.max(...custom) };
  return [Math.min(low, rate / 2), Math.min(high, rate / 2)];
}
