import { makeChainEntry } from '../../src/effects/chain-entry';
import type { EffectDefinition, EffectDocument } from '../../src/effects/definition';
import type { EffectValues } from '../../src/effects/params';
import { normalizeValues } from '../../src/effects/values';
import { makeDsp } from '../../tests/built-dsp';

export const dsp = makeDsp();

/** The settings of a kernel for the tests that all kernels pass. */
export interface TestKind {
  name: string;
  kind: number;
  /** Settings with an audible effect, and those that a live change ramps to. */
  from: readonly number[];
  to: readonly number[];
  /** The settling time in frames, if it is long. */
  settling?: number;
  /** Settings with which the effect only delays the sound. */
  neutral?: readonly number[];
  data?: readonly { slot: number; values: readonly number[] }[];
  /** The tables for the neutral settings, if `data` would change the sound. */
  neutralData?: TestKind['data'];
}

export const testKinds: readonly TestKind[] = [
  { name: 'Amplify', kind: 1, from: [6, -6, 0], to: [-20, 3, 0], neutral: [0, 0, 1] },
  {
    name: 'Parametric Equalizer',
    kind: 10,
    from: [-3, 0, 0, 60, 2, 1, 100, 6, 0.7, 1, 120, -9, 1, 1, 400, 12, 5],
    to: [3, 1, 1, 900, 2, 0, 100, 6, 0.7, 1, 500, 9, 1, 1, 4000, -12, 5],
    neutral: [0, 0, 0, 60, 2, 0, 100, 0, 0.7071, 1, 120, 0, 1, 1, 400, 0, 1, 1, 1000, 0, 1, 1, 3000, 0, 1],
  },
  {
    name: 'FFT Filter',
    kind: 16,
    from: [1024, 0, 3, 0, 0],
    to: [2048, 1, -3, 0, 0],
    neutral: [4096, 0, 0, 0, 0],
    data: [{ slot: 0, values: [20, 0, 5000, 0, 6000, -60, 20000, -60] }],
    neutralData: [{ slot: 0, values: [20, 0, 20000, 0] }],
  },
  {
    name: 'Graphic Equalizer (10 Bands)',
    kind: 11,
    from: [0, 1, 6, 3, 0, -9],
    to: [2, 0, 0, 0, 12],
    neutral: [0, 1],
  },
  {
    name: 'Graphic Equalizer (30 Bands)',
    kind: 13,
    from: [0, 1, ...Array.from({ length: 30 }, (_, i) => 12 * Math.sin(i))],
    to: [0, 1, ...new Array<number>(30).fill(0)],
    neutral: [0, 1],
  },
  {
    name: 'Notch Filter',
    kind: 14,
    from: [0, 1, 0, 1, 60, -30, 1, 120, -30, 1, 1000, -60],
    to: [3, 3, 1, 1, 50, -20, 0, 120, -30, 1, 300, -30],
    neutral: [0, 1, 0, 0, 60, -30],
  },
  { name: 'Scientific Filter', kind: 15, from: [0, 0, 4, 1000, 4000, 1, 0], to: [1, 1, 7, 2000, 4000, 1, 3] },
  {
    name: 'Center Channel Extractor',
    kind: 111,
    from: [0, 0, 100, 8000, -12, 0, 20, 10, 3, 70, 1024, 0, 0, 0],
    to: [4, 4, 200, 4000, 3, -20, 40, 20, 5, 50, 2048, 90, 50, 1],
    neutral: [0, 0, 100, 8000, 0, 0, 20, 10, 3, 70, 4096, 0, 0, 0],
  },
  {
    name: 'Convolution Reverb',
    kind: 83,
    from: [2, 50, 100, 0, 30, 3, 100, 0, 100, 50, 0, 0],
    to: [2, 80, 100, 0, 30, 0, 200, -6, 50, 80, 30, 0],
    neutral: [2, 0, 100, 0, 30, 0, 100, 0, 100, 50, 0, 0],
    data: [{ slot: 0, values: [2, ...Array.from({ length: 800 }, (_, i) => Math.sin(i * i) / (i + 9))] }],
  },
  {
    name: 'DeHummer',
    kind: 130,
    from: [60, 30, -40, 6, 75, 0],
    to: [900, 10, -60, 20, 95, 0],
    neutral: [60, 30, 0, 6],
  },
  {
    name: 'Hard Limiter',
    kind: 30,
    from: [-6, 0, 5, 80, 1, 0],
    to: [-20, 6, 2, 40, 0, 1],
    neutral: [-0.1, 0, 5, 80, 1, 0],
  },
  {
    name: 'Single-band Compressor',
    kind: 31,
    from: [-20, 4, 5, 20, 3, 6, 0, 1],
    to: [-30, 2, 2, 10, 0, 12, 1, 0],
    neutral: [-60, 1, 10, 100, 0, 6, 0, 1],
  },
  {
    name: 'Dynamics',
    kind: 32,
    from: [1, -50, 2, 20, 5, 1, -20, 3, 6, 1, -3, 2, 1, -9, 5, 20, 0, 1, 3, 10],
    to: [1, -70, 1, 10, 5, 0, -10, 2, 6, 1, 0, 3, 0, -20, 2, 10, 1, 0, 0, 20],
    neutral: [0, -50, 2, 200, 50, 0, -60, 30, 6, 0, -45, 2, 0, -1, 5, 150, 0, 1, 0, 60],
  },
  {
    name: 'Multiband Compressor',
    kind: 33,
    from: [
      ...[120, 2000, 10000],
      ...[-18, 3, 2, 10, 20, 0, 0],
      ...[-18, 0, 2, 5, 20, 0, 0],
      ...[-18, 0, 2, 3, 20, 0, 0],
      ...[-18, 0, 2, 1, 20, 0, 0],
      ...[0, 1, -8, -3, 20, 1, 1, 5],
    ],
    to: [
      ...[300, 1000, 5000],
      ...[-30, -3, 4, 5, 10, 1, 0],
      ...[-18, 0, 2, 5, 20, 1, 1],
      ...[-18, 0, 2, 3, 20, 0, 0],
      ...[-18, 0, 2, 1, 20, 0, 0],
      ...[3, 1, -2, -3, 10, 0, 0, 2],
    ],
  },
  {
    name: 'Tube-modeled Compressor',
    kind: 34,
    from: [-20, 3, 5, 20, 0, 6, 30],
    to: [-30, 2, 2, 10, 3, 12, 60],
    neutral: [-60, 1, 20, 250, 0, 0, 0],
  },
  {
    name: 'DeEsser',
    kind: 35,
    from: [1, 4000, 6000, -40, 20, 0],
    to: [0, 6000, 3000, -30, 12, 1],
    settling: 20_000,
    neutral: [1, 6500, 3000, -80, 0, 0],
  },
  {
    name: 'Speech Volume Leveler',
    kind: 36,
    from: [-18, 100, 1, -50, 10, 100, 15, 15, 45, 0],
    to: [-3, 50, 0, -30, 10, 100, 15, 15, 45, 1],
    settling: 150_000,
    neutral: [-18, 0, 0, -50, 300, 1500, 15, 15, 45, 0],
  },
  {
    name: 'Loudness Maximizer',
    kind: 38,
    from: [12, -3, 20, 5, 50],
    to: [6, -6, 10, 2, 100],
    neutral: [0, -0.3, 100, 5, 0],
  },
  {
    name: 'Dynamics Processing',
    kind: 39,
    from: [0, 0, 2, 20, 2, 1, 0, 100, 10000, 0, 0],
    to: [0, 1, 5, 10, 5, 0, 0, 100, 10000, 3, 0],
    neutral: [0, 0, 2, 120, 2, 1, 0, 100, 10000, 0, 0],
    data: [{ slot: 0, values: [-100, -100, -20, -20, 0, -13.3] }],
    neutralData: [{ slot: 0, values: [-100, -100, 0, 0] }],
  },
  { name: 'Loudness Meter', kind: 94, from: [-23, -1, 0, 0, 0], to: [-14, -1, 1, 2, 1], neutral: [] },
  {
    name: 'Channel Mixer',
    kind: 37,
    from: [100, 0, 0, 0, 100, 0],
    to: [30, 70, 1, 100, -50, 0],
    neutral: [100, 0, 0, 0, 100, 0],
  },
  {
    name: 'Delay',
    kind: 60,
    from: [5, 50, 0, 20, 50, 0],
    to: [-10, 100, 1, 30, 30, 0],
    neutral: [-15, 0, 0, 0, 0, 0],
  },
  {
    name: 'Echo',
    kind: 61,
    from: [20, 20, 60, 10, 40, 60, 1, 0, 0, 0, 0, 6, 3, 0, 0, -6, 100],
    to: [10, 10, 30, 10, 20, 60, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0, 50],
    neutral: [300, 40, 0, 300, 40, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 100],
  },
  {
    name: 'Analog Delay',
    kind: 62,
    from: [1, 80, 50, 50, 45, 20, 100, 80, 6000],
    to: [2, 100, 100, 20, 40, 0, 0, 400, 3000],
    neutral: [0, 100, 0, 350, 45, 0, 100, 80, 6000],
  },
  {
    name: 'Chorus',
    kind: 70,
    from: [5, 12, 0.6, 20, 10, 2, 1.2, 80, 70, 50, 1, 0, 0],
    to: [3, 20, 2, 0, 30, 0, 1.2, 30, 100, 70, 1, 1, 1],
    neutral: [5, 12, 0.6, 20, 10, 2, 1.2, 80, 100, 0, 1, 0, 0],
  },
  {
    name: 'Flanger',
    kind: 71,
    from: [1, 5, 90, 50, 0.3, 0, 0, 1, 50, 0],
    to: [0, 9, 180, 80, 2, 0, 1, 0, 60, -3],
    settling: 20_000,
    neutral: [1, 5, 90, 50, 0.3, 0, 0, 1, 0, 0],
  },
  {
    name: 'Phaser',
    kind: 72,
    from: [8, 100, 70, 0.4, 0, 3000, 30, 50, 0],
    to: [3, 80, 50, 3, 90, 9000, -50, 40, 3],
    neutral: [8, 100, 70, 0.4, 0, 3000, 30, 0, 0],
  },
  {
    name: 'Chorus/Flanger',
    kind: 73,
    from: [0, 0.8, 50, 30, 0, 50],
    to: [1, 3, 90, 60, 0, 30],
    settling: 5000,
    neutral: [0, 0.8, 50, 30, 100, 0],
  },
  {
    name: 'Studio Reverb',
    kind: 80,
    from: [40, 300, 50, 100, 8000, 80, 50, 80, 90, 40],
    to: [10, 100, 80, 60, 6000, 200, 20, 60, 70, 80],
    neutral: [50, 1500, 50, 100, 8000, 80, 50, 80, 100, 0],
  },
  {
    name: 'Reverb',
    kind: 81,
    from: [300, 20, 50, 7000, 100, 80, 80, 35, 70, 0],
    to: [100, 0, 0, 4000, 200, 60, 90, 80, 20, 1],
    neutral: [2000, 20, 0, 7000, 100, 80, 100, 0, 70, 0],
  },
  {
    name: 'Full Reverb',
    kind: 82,
    from: [300, 12, 85, 40, 450, 1.5, 60, 180, 3, 1200, -2, 1, 5000, -3, 90, 30, 25, 0, 0, 0],
    to: [100, 0, 60, 80, 90, 1, 200, 180, 0, 1200, 6, 1, 5000, 3, 80, 60, 50, 50, 1, 1],
    neutral: [1800, 12, 85, 40, 450, 1.5, 60, 180, 0, 1200, 0, 1, 5000, -3, 100, 0, 0, 0, 0, 0],
  },
  { name: 'Stereo Expander', kind: 110, from: [0, 100, 0], to: [-70, 240, -6], neutral: [0, 100, 0] },
  {
    name: 'Graphic Phase Shifter',
    kind: 112,
    from: [0, 1024, 0, 0, 180, 0],
    to: [2, 512, 1, 0, 180, 0],
    neutral: [0, 2048, 0, 0, 180, 0],
    data: [{ slot: 0, values: [20, 0, 500, 60, 2000, -60, 8000, 60, 20000, 0] }],
    neutralData: [{ slot: 0, values: [20, 0, 20000, 0] }],
  },
  {
    name: 'Pitch Shifter',
    kind: 120,
    from: [4, 0, 0, 1, 1, 48, 30],
    to: [-3, 20, 1, 0, 1, 48, 30],
    neutral: [0, 0, 1, 0, 1, 48, 30],
  },
  {
    name: 'Pitch Shifter (manual)',
    kind: 120,
    from: [7, 0, 0, 0, 0, 48, 30],
    to: [0, 0, 0, 0, 0, 100, 10],
    neutral: [0, 0, 0, 0, 0, 48, 30],
  },
  {
    name: 'Automatic Pitch Correction',
    kind: 121,
    from: [2, 0, 7, 50, 0, 1, 440],
    to: [0, 3, 10, 100, 1, 0, 430],
  },
  {
    name: 'Hiss Reduction',
    kind: 131,
    from: [0, 18, 60, 7, 6, 1024, 0],
    to: [4, 30, 70, 9, 8, 2048, 0],
    neutral: [0, 0, 60, 7, 6, 2048, 0],
    data: [{ slot: 0, values: [1, -60, 1000, -70, 24000, -80] }],
  },
  { name: 'DeNoise', kind: 132, from: [40, 0, 0, 0], to: [85, 2, 2, 0], neutral: [0, 0, 0, 0] },
  {
    name: 'DeReverb',
    kind: 133,
    from: [50, 0, 0, 800, 0],
    to: [85, 2, 2, 400, 0],
    neutral: [0, 0, 0, 800, 0],
  },
  {
    name: 'Adaptive Noise Reduction',
    kind: 134,
    from: [12, 20, 0, 3, 150, 100, 1024, 0],
    to: [24, 40, 2, 2, 250, 150, 512, 1],
    neutral: [0, 20, 0, 3, 150, 100, 1024, 0],
  },
  {
    name: 'Noise Reduction',
    kind: 135,
    from: [60, 20, 65, 1, 7, 8, 1024, 0],
    to: [100, 48, 60, 2, 11, 6, 2048, 0],
    neutral: [60, 0, 65, 1, 7, 8, 4096, 0],
    data: [{ slot: 0, values: [256, 1, 48000, 129, ...new Array<number>(129).fill(1e-6)] }],
  },
  {
    name: 'Distortion',
    kind: 90,
    from: [12, 1, 2, 1, 0, 0, 0, 0, 8000, 0.7, 80, -6],
    to: [20, 7, 3, 0, 30, 50, 1, 0, 4000, 0.9, 60, -12],
    neutral: [0, 0, 0, 1, 0, 0, 0, 0, 8000, 0.7, 100, 0],
    data: [0, 1].map((slot) => ({ slot, values: Array.from({ length: 2561 }, (_, i) => i / 2560) })),
  },
  {
    name: 'Guitar Suite',
    kind: 91,
    from: [20, 1, 40, 1, 100, 0, 1500, 20, 80, -6],
    to: [50, 3, 70, 3, 60, 1, 4000, 40, 60, -12, 0, 0, 0, 0],
    neutral: [20, 1, 40, 1, 100, 0, 1500, 20, 0, 0],
  },
  { name: 'Automatic Click Remover', kind: 136, from: [30, 30], to: [20, 80], neutral: [100, 1] },
  {
    name: 'Automatic Phase Correction',
    kind: 137,
    from: [1, 0, 2, 300, 1024, 0, 0, 0],
    to: [0, 1, 0, 100, 2048, 500, -300, 1],
    neutral: [0, 0, 2, 300, 2048, 0, 0, 0],
  },
  { name: 'Vocal Enhancer', kind: 92, from: [0, 100], to: [2, 60], neutral: [1, 0] },
  {
    name: 'Mastering',
    kind: 93,
    from: [1, 100, 3, 1, 1000, -3, 1, 1, 8000, 2, 10, 0, 20, 10, 10, -6, 0.7, 0.7],
    to: [0, 100, 3, 1, 300, 3, 2, 1, 5000, -2, 0, 2, 0, -40, 0, -12, 0.7, 0.7],
    neutral: [1, 100, 0, 1, 1000, 0, 1, 1, 8000, 0, 0, 0, 0, 0, 0, 0, 0.71, 0.71],
  },
];

/** Renders channels through an effect, with its latency compensated. */
export function applyEffect(
  definition: EffectDefinition,
  values: EffectValues,
  channels: readonly Float32Array[],
  { rate = 48000, doc = null as EffectDocument | null } = {},
): Float32Array[] {
  const entry = makeChainEntry(definition, normalizeValues(definition, values), { doc, rate });
  return dsp.runEffect(entry.kind, rate, channels, entry.params, { data: entry.data });
}

export function makeEffect(
  kind: number,
  params: readonly number[],
  { rate = 48000, channels = 2, data = [] as TestKind['data'] } = {},
): number {
  const effect = dsp.x.fx_new(kind, rate, channels);
  for (const { slot, values } of data ?? []) {
    const table = dsp.copyIn(Float32Array.from(values));
    dsp.x.fx_data(effect, slot, table.ptr, table.n);
    table.free();
  }
  params.forEach((value, index) => dsp.x.fx_set(effect, index, value));
  dsp.x.fx_reset(effect);
  return effect;
}

/** Processes channels in blocks of the given sizes, which repeat. */
export function process(
  effect: number,
  channels: Float32Array[],
  blocks: readonly number[] = [128],
): Float32Array[] {
  const length = channels[0].length;
  const scratch = dsp.floats(channels.length * 8192);
  const results = channels.map(() => new Float32Array(length));
  for (let start = 0, turn = 0; start < length; turn++) {
    const frames = Math.min(blocks[turn % blocks.length], length - start);
    channels.forEach((channel, c) => scratch.view().set(channel.subarray(start, start + frames), c * frames));
    dsp.x.fx_process(effect, scratch.ptr, frames);
    results.forEach((result, c) => result.set(scratch.view().subarray(c * frames, (c + 1) * frames), start));
    start += frames;
  }
  scratch.free();
  return results;
}

/** The level of a frequency in a signal, in dB below a sine at full scale. */
export function levelAt(samples: Float32Array, frequency: number, rate = 48000): number {
  let re = 0;
  let im = 0;
  let weights = 0;
  for (let i = 0; i < samples.length; i++) {
    const weight = 0.5 - 0.5 * Math.cos((2 * Math.PI * i) / samples.length);
    const angle = (2 * Math.PI * frequency * i) / rate;
    re += samples[i] * weight * Math.cos(angle);
    im += samples[i] * weight * Math.sin(angle);
    weights += weight;
  }
  return 20 * Math.log10((2 * Math.hypot(re, im)) / weights + 1e-12);
}

/** The frequency response of an effect at a frequency, in dB, by its impulse response. */
export function responseAt(impulseResponse: Float32Array, frequency: number, rate = 48000): number {
  const stepRe = Math.cos((2 * Math.PI * frequency) / rate);
  const stepIm = Math.sin((2 * Math.PI * frequency) / rate);
  let re = 0;
  let im = 0;
  // Horner's method, from the last sample to the first.
  for (let i = impulseResponse.length - 1; i >= 0; i--) {
    const next = re * stepRe + im * stepIm + impulseResponse[i];
    im = im * stepRe - re * stepIm;
    re = next;
  }
  return 20 * Math.log10(Math.hypot(re, im) + 1e-12);
}

export function peakOf(samples: Float32Array): number {
  return samples.reduce((max, sample) => Math.max(max, Math.abs(sample)), 0);
}

export function rmsOf(samples: Float32Array): number {
  return Math.sqrt(samples.reduce((sum, sample) => sum + sample * sample, 0) / samples.length);
}

export function clickAt(frame: number, length: number): Float32Array {
  return new Float32Array(length).fill(1, frame, frame + 1);
}

export function sine(frequency: number, decibels: number, length: number, rate = 48000): Float32Array {
  const peak = 10 ** (decibels / 20);
  return Float32Array.from({ length }, (_, i) => peak * Math.sin((2 * Math.PI * frequency * i) / rate));
}

/** Reproducible pink noise with peaks up to -12 dB. */
export function pinkNoise(length: number, seed = 1): Float32Array {
  const rows = new Float64Array(16);
  let state = seed;
  const random = () => (state = (state * 48271) % 2147483647) / 1073741824 - 1;
  const noise = Float32Array.from({ length }, (_, i) => {
    rows[Math.min(15, Math.clz32((i + 1) & -(i + 1)) ^ 31)] = random();
    return rows.reduce((sum, value) => sum + value, random());
  });
  const peak = noise.reduce((max, sample) => Math.max(max, Math.abs(sample)), 0);
  return noise.map((sample) => (sample * 0.25) / peak);
}
