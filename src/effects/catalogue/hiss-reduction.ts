import { defineEffect } from '../definition';
import { contentHash, packCurvePoints } from '../kernel-data';
import { noiseFloorRange, noisePreRoll } from '../noise-floor';
import {
  boolParam,
  type CurvePoint,
  choiceParam,
  curveParam,
  decibelParam,
  numberParam,
  percentParam,
  sizeParam,
} from '../params';

/** Makes the kernel estimate the noise floor from the audio. */
const noFloor = Float32Array.of(-1);

const floorData = (slot: number, floor: readonly CurvePoint[]) => ({
  slot,
  id: contentHash(floor),
  values: floor.length > 0 ? packCurvePoints(floor) : noFloor,
});

export const hissReduction = defineEffect({
  id: 'hissReduction',
  name: 'Hiss Reduction',
  group: 'Noise Reduction / Restoration',
  about:
    'Lowers what lies near the noise floor, such as tape hiss. Without a captured floor it follows the quietest sound at each frequency.',
  kind: 131,
  params: [
    decibelParam('noiseFloor', 'Noise Floor', -40, 40, 0),
    decibelParam('reduceBy', 'Reduce By', 0, 100, 18),
    percentParam('decay', 'Spectral Decay Rate', 60),
    numberParam('precision', 'Precision Factor', 1, 20, 7, '', { step: 1 }),
    decibelParam('transition', 'Transition Width', 0, 40, 6),
    sizeParam('fftSize', 'FFT Size', [512, 1024, 2048, 4096, 8192], 2048),
    boolParam('hissOnly', 'Output Hiss Only'),
    choiceParam('floorScale', 'Scale', ['Linear', 'Logarithmic'], 0, { hidden: true }),
    curveParam('floorLeft', 'Left Noise Floor', ...noiseFloorRange, [], 'dB', { hidden: true }),
    curveParam('floorRight', 'Right Noise Floor', ...noiseFloorRange, [], 'dB', { hidden: true }),
  ],
  // biome-ignore format: compact presets
  presets: [
    { name: 'Light Tape Hiss', values: { reduceBy: 12 } },
    { name: 'Heavy Tape Hiss', values: {
      noiseFloor: 4, reduceBy: 30, decay: 70, precision: 9, transition: 8, fftSize: 4096,
    } },
    { name: 'Old Broadcast', values: { noiseFloor: 6, reduceBy: 24, decay: 75, transition: 10, fftSize: 4096 } },
    { name: 'Fast and Transparent', values: {
      noiseFloor: -3, reduceBy: 10, decay: 40, precision: 5, transition: 4, fftSize: 1024,
    } },
  ],
  latency: ({ fftSize }) => fftSize,
  preRoll: noisePreRoll,
  data: ({ floorLeft, floorRight }) => [floorData(0, floorLeft), floorData(1, floorRight)],
});
