import { SampleChannel } from '../audio/samples';
import { defaultMetronomeSound } from './metronome-sounds';

export interface MetronomeSettings {
  readonly sampleRate: number;
  readonly tempo?: number;
  readonly beatsPerBar?: number;
  readonly sound?: string;
}

/** Renders one bar, with an accent on the first beat. Clicks are cut off at the end of their beat. */
export function metronomeBar({
  sampleRate,
  tempo = 120,
  beatsPerBar = 4,
  sound = defaultMetronomeSound,
}: MetronomeSettings): SampleChannel[] {
  const beat = Math.max(1, Math.round((60 / tempo) * sampleRate));
  const bar = new Float32Array(beatsPerBar * beat);
  const [accent, click] = [true, false].map((accented) => clickSound(sound, sampleRate, accented));
  for (let i = 0; i < beatsPerBar; i++) bar.set((i === 0 ? accent : click).subarray(0, beat), i * beat);
  return [SampleChannel.fromSamples(bar)];
}

/** Renders a click. Deterministic for the same arguments. */
export function clickSound(sound: string, rate: number, accent: boolean): Float32Array {
  const synthesize = synthesizers.get(sound) ?? beep;
  const peak = accent ? 0.55 : 0.36;
  return synthesize({ rate, accent, peak, pick: (accented, other) => (accent ? accented : other) });
}

interface Click {
  readonly rate: number;
  readonly accent: boolean;
  readonly peak: number;
  pick(accented: number, other: number): number;
}

type Synthesizer = (click: Click) => Float32Array;

const beep: Synthesizer = ({ rate, pick }) => {
  const click = makeBuffer(rate, 0.03);
  const frequency = pick(1760, 1320);
  return click.map(
    (_, k) =>
      pick(0.5, 0.32) * Math.exp(-k / (click.length / 5)) * Math.sin((2 * Math.PI * frequency * k) / rate),
  );
};

const synthesizers = new Map<string, Synthesizer>([
  ['beep', beep],
  [
    'woodblock',
    ({ rate, peak, pick }) => {
      const click = makeBuffer(rate, 0.09);
      const f = pick(1250, 940);
      addDecayingTone(click, rate, f, 1, 0.022);
      addDecayingTone(click, rate, 2.71 * f, 0.35, 0.009);
      addNoiseBurst(click, rate, 11, 0.4, 0.003, { freq: 1.5 * f, q: 2 });
      return scaleToPeak(click, peak);
    },
  ],
  [
    'clave',
    ({ rate, peak, pick }) => {
      const click = makeBuffer(rate, 0.12);
      const f = pick(2650, 2300);
      addDecayingTone(click, rate, f, 1, 0.035);
      addDecayingTone(click, rate, 1.98 * f, 0.12, 0.012);
      return scaleToPeak(click, peak);
    },
  ],
  [
    'cowbell',
    ({ rate, peak, pick }) => {
      const click = makeBuffer(rate, 0.3);
      const m = pick(1.12, 1);
      addOddHarmonics(click, rate, 562 * m, 0.6, 0.11);
      addOddHarmonics(click, rate, 845 * m, 0.6, 0.07);
      for (let k = 0; k < click.length; k++) click[k] *= 0.45 + 0.55 * Math.exp(-k / rate / 0.012);
      return scaleToPeak(click, 0.9 * peak);
    },
  ],
  [
    'hihat',
    ({ rate, peak, pick }) => {
      const click = makeBuffer(rate, pick(0.22, 0.08));
      const decay = pick(0.07, 0.025);
      for (const f of [317, 465, 541, 692, 805, 1030]) addOddHarmonics(click, rate, 4 * f, 0.3, decay, 3);
      addNoiseBurst(click, rate, 23, 0.8, decay, { hp: 7000 });
      return scaleToPeak(click, 0.8 * peak);
    },
  ],
  [
    'rimshot',
    ({ rate, peak, pick }) => {
      const click = makeBuffer(rate, 0.1);
      addDecayingTone(click, rate, pick(480, 410), 0.7, 0.02);
      addNoiseBurst(click, rate, 31, 1, 0.012, { freq: pick(1900, 1600), q: 3 });
      addDecayingTone(click, rate, 1700, 0.3, 0.008);
      return scaleToPeak(click, peak);
    },
  ],
  [
    'shaker',
    ({ rate, peak, pick }) => {
      const click = makeBuffer(rate, pick(0.14, 0.09));
      addNoiseBurst(click, rate, pick(41, 43), 1, pick(0.04, 0.025), { hp: 4500, attack: 0.012 });
      return scaleToPeak(click, 0.75 * peak);
    },
  ],
  [
    'sticks',
    ({ rate, peak, pick }) => {
      const click = makeBuffer(rate, 0.06);
      const f = pick(2600, 2200);
      addNoiseBurst(click, rate, 53, 1, 0.006, { freq: f, q: 6 });
      addDecayingTone(click, rate, 0.62 * f, 0.5, 0.01);
      return scaleToPeak(click, peak);
    },
  ],
  [
    'kit',
    ({ rate, accent }) => {
      const click = makeBuffer(rate, accent ? 0.35 : 0.08);
      if (accent) {
        addDecayingTone(click, rate, 150, 1, 0.16, { sweepTo: 48, sweepTime: 0.03 });
        addNoiseBurst(click, rate, 61, 0.15, 0.002, { freq: 3000, q: 1 });
      } else {
        addNoiseBurst(click, rate, 67, 1, 0.022, { hp: 8000 });
      }
      return scaleToPeak(click, accent ? 0.6 : 0.3);
    },
  ],
  [
    'tick',
    ({ rate, peak, pick }) => {
      const click = makeBuffer(rate, 0.02);
      addDecayingTone(click, rate, pick(4200, 3300), 1, 0.0025);
      click[0] += 0.5;
      return scaleToPeak(click, 0.9 * peak);
    },
  ],
]);

function makeBuffer(rate: number, seconds: number): Float32Array {
  return new Float32Array(Math.max(1, Math.round(seconds * rate)));
}

/** White noise from -1 to 1, by an xorshift generator with a seed. */
export function noiseSource(seed: number): () => number {
  let state = seed >>> 0 || 1;
  return () => {
    state ^= state << 13;
    state ^= state >>> 17;
    state ^= state << 5;
    return (state >>> 0) / 0x80000000 - 1;
  };
}

interface ToneOptions {
  /** Times are in seconds. */
  attack?: number;
  sweepTo?: number;
  sweepTime?: number;
}

/** Adds a sine that decays exponentially. Its frequency can sweep to `sweepTo`. */
export function addDecayingTone(
  buffer: Float32Array,
  rate: number,
  frequency: number,
  amplitude: number,
  decay: number,
  { attack = 0, sweepTo, sweepTime = 0.05 }: ToneOptions = {},
): void {
  const attackFrames = Math.max(1, Math.round(attack * rate));
  let phase = 0;
  for (let k = 0; k < buffer.length; k++) {
    const time = k / rate;
    const currentFrequency =
      sweepTo === undefined ? frequency : sweepTo + (frequency - sweepTo) * Math.exp(-time / sweepTime);
    phase += (2 * Math.PI * currentFrequency) / rate;
    buffer[k] += amplitude * Math.exp(-time / decay) * Math.min(1, k / attackFrames) * Math.sin(phase);
  }
}

/** Adds decaying odd harmonics, which sound metallic. */
export function addOddHarmonics(
  buffer: Float32Array,
  rate: number,
  frequency: number,
  amplitude: number,
  decay: number,
  count = 4,
): void {
  for (let h = 1; h < 2 * count && frequency * h <= rate / 2.2; h += 2) {
    addDecayingTone(buffer, rate, frequency * h, amplitude / h, decay);
  }
}

interface NoiseOptions {
  /** The centre frequency of a resonator. Absent: white noise. */
  freq?: number;
  q?: number;
  attack?: number;
  /** The cutoff frequency of a high-pass filter. */
  hp?: number;
}

/** Adds noise that decays exponentially. */
export function addNoiseBurst(
  buffer: Float32Array,
  rate: number,
  seed: number,
  amplitude: number,
  decay: number,
  { freq, q = 4, attack = 0.001, hp = 0 }: NoiseOptions = {},
): void {
  const noise = noiseSource(seed);
  const attackFrames = Math.max(1, Math.round(attack * rate));
  const r = freq ? Math.exp((-Math.PI * (freq / q)) / rate) : 0;
  const feedback = freq ? 2 * r * Math.cos((2 * Math.PI * freq) / rate) : 0;
  const highPass = Math.exp((-2 * Math.PI * hp) / rate);
  let [y1, y2, x1, z1] = [0, 0, 0, 0];
  for (let k = 0; k < buffer.length; k++) {
    let x = noise();
    if (freq) {
      const y = (1 - r) * x + feedback * y1 - r * r * y2;
      [y1, y2] = [y, y1];
      x = 4 * y;
    }
    if (hp) {
      z1 = highPass * (z1 + x - x1);
      x1 = x;
      x = z1;
    }
    buffer[k] += amplitude * Math.exp(-k / rate / decay) * Math.min(1, k / attackFrames) * x;
  }
}

export function scaleToPeak(buffer: Float32Array, peak: number): Float32Array {
  const highest = buffer.reduce((max, sample) => Math.max(max, Math.abs(sample)), 0);
  return highest > 0 ? buffer.map((sample) => (sample * peak) / highest) : buffer;
}
