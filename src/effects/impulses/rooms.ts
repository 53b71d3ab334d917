import { doubleRate } from './double-rate';

/** The settings that determine an impulse response. Percentages are from 0 to 100, the room size up to 400. */
export type ImpulseValues = {
  /** An index in `roomPresets`, or `loadedImpulseIndex`. */
  readonly impulse: number;
  readonly impulseName: string;
  readonly roomSize: number;
  /** The damping of low and high frequencies, which shortens their decay. */
  readonly dampLF: number;
  readonly dampHF: number;
};

interface Room {
  readonly label: string;
  /** The reverberation time (RT60) of the middle frequencies. */
  readonly seconds: number;
  /** The early reflections: their number, and the time of the first and last one in seconds. */
  readonly early: { readonly from: number; readonly to: number; readonly taps: number } | null;
  /** The time constant of the onset of the diffuse sound, in seconds. */
  readonly onset: number;
  /** The reverberation times of low and high frequencies, relative to the middle ones. */
  readonly low: number;
  readonly high: number;
}

/** The built-in rooms. */
// biome-ignore format: a room a line
export const roomPresets: readonly Room[] = [
  { label: 'Small Room', seconds: 0.45, early: { from: 0.003, to: 0.03, taps: 10 }, onset: 0.004, low: 1, high: 0.55 },
  { label: 'Medium Room', seconds: 0.8, early: { from: 0.005, to: 0.05, taps: 12 }, onset: 0.006, low: 1.05, high: 0.5 },
  { label: 'Large Hall', seconds: 2.6, early: { from: 0.012, to: 0.09, taps: 14 }, onset: 0.018, low: 1.2, high: 0.45 },
  { label: 'Concert Hall', seconds: 2.1, early: { from: 0.018, to: 0.075, taps: 16 }, onset: 0.02, low: 1.15, high: 0.55 },
  { label: 'Cathedral', seconds: 4.6, early: { from: 0.025, to: 0.14, taps: 12 }, onset: 0.03, low: 1.3, high: 0.35 },
  { label: 'Plate', seconds: 1.8, early: null, onset: 0.0015, low: 0.85, high: 0.8 },
  { label: 'Chamber', seconds: 1.2, early: { from: 0.006, to: 0.045, taps: 14 }, onset: 0.008, low: 1.05, high: 0.6 },
  { label: 'Ambience', seconds: 0.3, early: { from: 0.002, to: 0.02, taps: 8 }, onset: 0.002, low: 0.9, high: 0.7 },
];

const maxSeconds = 6;

/** The length of a room's impulse response in frames. */
export function impulseLength({ impulse, roomSize }: ImpulseValues, rate: number): number {
  const seconds = (roomPresets[impulse].seconds * roomSize) / 100;
  return Math.max(1, Math.round(Math.min(maxSeconds, seconds * 1.15 + 0.05) * rate));
}

/**
 * Synthesizes the impulse response of a room: early reflections, and noise that decays at a different rate in each of
 * three bands. In the format of kernels: the number of channels, then the channels in sequence.
 */
export function synthesizeImpulse(values: ImpulseValues, rate: number): Float32Array<ArrayBuffer> {
  const length = impulseLength(values, rate);
  const response = new Float32Array(1 + 2 * length);
  response[0] = 2;
  const channels = [0, 1].map((channel) =>
    response.subarray(1 + channel * length, 1 + (channel + 1) * length),
  );
  if (referenceRate(rate) < rate) {
    // Upsamples the response of half the rate, since noise at a higher rate would be a different room.
    const halfRate = synthesizeImpulse(values, rate / 2);
    const half = (halfRate.length - 1) / 2;
    channels.forEach((samples, c) =>
      doubleRate(halfRate.subarray(1 + c * half, 1 + (c + 1) * half), samples),
    );
    return response;
  }
  channels.forEach((samples, c) => {
    const seed = 2654435769 ^ ((values.impulse + 1) * 7919) ^ ((c + 1) * 104729);
    renderRoom(samples, xorshiftNoise(seed), values, rate);
  });
  return scaleResponse(response, normalizingGain(response));
}

/**
 * The rate at which loudness is normalized: `rate` divided by a power of 2, to be near 48 kHz. The energy of a response
 * depends on its sample rate.
 */
export function referenceRate(rate: number): number {
  return rate / 2 ** Math.round(Math.log2(rate / 48000));
}

/** The gain that normalizes an impulse response to a mean energy of 1 per channel, so that all are equally loud. */
export function normalizingGain(response: Float32Array): number {
  let energy = 0;
  for (let i = 1; i < response.length; i++) energy += response[i] * response[i];
  return 1 / Math.sqrt(Math.max(1e-12, energy / response[0]));
}

export function scaleResponse(response: Float32Array<ArrayBuffer>, gain: number): Float32Array<ArrayBuffer> {
  for (let i = 1; i < response.length; i++) response[i] *= gain;
  return response;
}

/** Returns a pseudorandom number generator (xorshift) from -1 to 1, which is reproducible by its seed. */
export function xorshiftNoise(seed: number): () => number {
  // JavaScript engines may allocate an object for each 32-bit value of a variable, but not in a typed array.
  const state = Int32Array.of(seed | 0 || 1);
  return () => {
    let next = state[0];
    next ^= next << 13;
    next ^= next >>> 17;
    next ^= next << 5;
    state[0] = next;
    return ((next >>> 0) / 2 ** 32) * 2 - 1;
  };
}

/** The gain per frame of a decay by 60 dB in so many seconds. */
export function decayPerFrame(seconds: number, rate: number): number {
  return 10 ** (-3 / (seconds * rate));
}

/** The feedback coefficient of a one-pole low-pass. */
export function onePoleCoefficient(frequency: number, rate: number): number {
  return Math.exp((-2 * Math.PI * frequency) / rate);
}

function renderRoom(
  samples: Float32Array,
  noise: () => number,
  { impulse, roomSize, dampLF, dampHF }: ImpulseValues,
  rate: number,
): void {
  const room = roomPresets[impulse];
  const size = roomSize / 100;
  const seconds = room.seconds * size;
  const lowDecay = decayPerFrame(Math.max(0.05, seconds * room.low * (1 - 0.006 * dampLF)), rate);
  const midDecay = decayPerFrame(Math.max(0.05, seconds), rate);
  const highDecay = decayPerFrame(Math.max(0.03, seconds * room.high * (1 - 0.008 * dampHF)), rate);
  const low = onePoleCoefficient(250, rate);
  const high = onePoleCoefficient(4000, rate);
  const start = Math.round((room.early?.from ?? 0) * Math.sqrt(size) * rate);
  const onset = Math.exp(-1 / Math.max(1, room.onset * size * rate));
  let below250 = 0;
  let below4k = 0;
  let lowGain = 1;
  let midGain = 1;
  let highGain = 1;
  let onsetDecay = 1;
  for (let i = start; i < samples.length; i++) {
    const x = noise();
    below250 = x + (below250 - x) * low;
    below4k = x + (below4k - x) * high;
    const diffuse = below250 * lowGain + (below4k - below250) * midGain + (x - below4k) * highGain;
    samples[i] = (1 - onsetDecay) * diffuse;
    onsetDecay *= onset;
    lowGain *= lowDecay;
    midGain *= midDecay;
    highGain *= highDecay;
  }
  const fade = Math.min(samples.length, Math.round(0.02 * rate));
  for (let i = 0; i < fade; i++) samples[samples.length - 1 - i] *= i / fade;
  if (room.early) addEarlyReflections(samples, noise, room.early, size, start, rate);
}

/**
 * Adds early reflections with a level relative to the diffuse sound. Their density and their level decrease over time.
 */
function addEarlyReflections(
  samples: Float32Array,
  noise: () => number,
  early: NonNullable<Room['early']>,
  size: number,
  start: number,
  rate: number,
): void {
  const from = early.from * Math.sqrt(size);
  const to = early.to * size;
  const head = samples.subarray(start, start + Math.round(0.05 * rate));
  const level = Math.sqrt(head.reduce((sum, sample) => sum + sample * sample, 0) / Math.max(1, head.length));
  for (let tap = 0; tap < early.taps; tap++) {
    const time = from + (to - from) * ((tap + 0.5 + 0.4 * noise()) / early.taps) ** 1.4;
    const sign = noise() > -0.3 ? 1 : -1;
    const frame = Math.min(samples.length - 1, Math.round(time * rate));
    samples[frame] += sign * (6 * level + 0.05) * (1 - tap / (early.taps + 2));
  }
}
