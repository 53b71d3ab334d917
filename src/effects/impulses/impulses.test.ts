/*
 * Checks the impulse responses of reverbs, synthesized or loaded, by measuring their samples:
 * lengths, energies and levels at single frequencies. The helpers split off the channel count that
 * each response starts with. Loaded files stay in a map that all tests here share, so order
 * matters: the fallback test needs `ir.wav` to be still unloaded, and later tests replace it under
 * the same name.
 */
import { describe, expect, test } from 'vitest';
import { makeDsp } from '../../../tests/built-dsp';
import { listLoadedImpulses, storeLoadedImpulse } from './loaded-impulses';
import { loadedImpulseIndex, reverbImpulseBlob, reverbImpulseLength } from './reverb-impulse';
import { type ImpulseValues, impulseLength, xorshiftNoise } from './rooms';

const rate = 48000;
const hall: ImpulseValues = { impulse: 2, impulseName: '', roomSize: 100, dampLF: 0, dampHF: 30 };
/**
 * Views, not copies. With 291841 values and a count of 2, each has 145920 samples.
 */
const channelsOf = (ir: Float32Array) => {
  const length = (ir.length - 1) / ir[0];
  return Array.from({ length: ir[0] }, (_, c) => ir.subarray(1 + c * length, 1 + (c + 1) * length));
};
/** The frequency response in dB. */
const levelAt = (samples: Float32Array, frequency: number, at = rate) => {
  // One bin of a Fourier transform. Combining cosine and sine makes the level independent of
  // phase.
  const angularFrequency = (2 * Math.PI * frequency) / at;
  const sum = (wave: (angle: number) => number) =>
    samples.reduce((all, x, i) => all + x * wave(angularFrequency * i), 0);
  return 20 * Math.log10(Math.hypot(sum(Math.cos), sum(Math.sin)));
};
const energyOf = (samples: Float32Array) => samples.reduce((sum, sample) => sum + sample * sample, 0);

test('generates reproducible noise', () => {
  // The seed that `synthesizeImpulse` derives for the first channel of the Large Hall: 2654435769
  // ^ (3 * 7919) ^ 104729.
  const noise = xorshiftNoise(2654387309);
  expect([noise(), noise(), noise()].map((x) => x.toFixed(8))).toEqual([
    '-0.00890557',
    '0.20508451',
    '-0.97919769',
  ]);
});

describe('rooms', () => {
  test('decay at their stated rate, and end at 0', () => {
    const { id, ir } = reverbImpulseBlob(hall, rate);
    // 2.6 s * 1.15 + 0.05 s is 3.04 s, or 145920 frames in each of two channels, plus the channel
    // count.
    expect([id, ir.length]).toEqual(['21:1ivai31', 291841]);
    const channels = channelsOf(ir);
    // The fade multiplies the last sample by 0, which gives -0 if it was negative. `toEqual`
    // distinguishes that from 0.
    expect(channels.map((samples) => Math.abs(samples.at(-1)!))).toEqual([0, 0]);
    expect(channels.reduce((sum, samples) => sum + energyOf(samples), 0)).toBeCloseTo(2, 3);
    // The energy of 0.2 s in dB. The windows compared are one second apart, so their difference is
    // the decay per second, expected between 18.2 and 26.1 dB.
    const level = (from: number) =>
      10 * Math.log10(energyOf(channels[0].subarray(from * rate, (from + 0.2) * rate)));
    // The reverberation time is 2.6 s, and 1.2 times as long for low frequencies.
    expect(level(0.5) - level(1.5)).toBeGreaterThan(60 / (2.6 * 1.2) - 1);
    expect(level(0.5) - level(1.5)).toBeLessThan(60 / 2.6 + 3);
  });

  test('have a limited length', () => {
    // 4.6 s at double size would take 10.63 s, above the limit. 0.3 s at a tenth takes 0.0845 s,
    // which is 4056 frames.
    expect(impulseLength({ ...hall, impulse: 4, roomSize: 200 }, rate)).toBe(6 * rate);
    expect(impulseLength({ ...hall, impulse: 7, roomSize: 10 }, rate)).toBe(4056);
  });
});

test('impulse responses sound the same at every sample rate, synthesized or loaded', () => {
  const noise = xorshiftNoise(1);
  let dark = 0;
  // Low-passed noise that rises from 0 and decays by 80 dB, so that neither end is an abrupt edge.
  const decaying = Float32Array.from({ length: 9600 }, (_, i) => {
    dark += (noise() - dark) / 5;
    return dark * (i / 9600) * 10 ** (-i / 2400);
  });
  storeLoadedImpulse('room.wav', { rate, channels: [decaying] }, makeDsp());
  // All are below 11025 Hz, the highest frequency that the lowest tested rate can hold.
  const frequencies = [60, 250, 1000, 3500, 9000];
  const levels = (values: Partial<ImpulseValues>, at: number) => {
    const [samples] = channelsOf(reverbImpulseBlob({ ...hall, ...values }, at).ir);
    return frequencies.map((frequency) => levelAt(samples, frequency, at));
  };
  const ambience = { impulse: 7 };
  const file = { impulse: loadedImpulseIndex, impulseName: 'room.wav', dampHF: 0 };
  // biome-ignore format: a line a case
  const cases = [[ambience, 96000], [ambience, 192000], [file, 22050], [file, 44100], [file, 96000], [file, 192000]] as const;
  for (const [values, at] of cases) {
    const right = levels(values, rate);
    levels(values, at).forEach((level, i) => {
      expect(Math.abs(level - right[i]), `${frequencies[i]} Hz at ${at}`).toBeLessThan(0.3);
    });
  }
});

test('impulse responses are cached while they are in use, however many there are', () => {
  const playAll = () =>
    [10, 11, 12, 13, 14, 15].map((roomSize) => reverbImpulseBlob({ ...hall, roomSize }, rate).ir);
  // Six responses exceed the four that `recent` holds. This array keeps the others from being
  // collected, since the cache itself is weak.
  const playing = playAll();
  playAll().forEach((ir, i) => expect(ir).toBe(playing[i]));
});

describe('files', () => {
  const dsp = makeDsp();
  const step = (length: number) => new Float32Array(length).fill(0.5);
  const store = (name: string, rate: number, samples: Float32Array) =>
    storeLoadedImpulse(name, { rate, channels: [samples] }, dsp);
  const values = { ...hall, impulse: loadedImpulseIndex, dampHF: 0, impulseName: 'ir.wav' };

  test('are replaced by the Large Hall until they are loaded', () => {
    expect(reverbImpulseBlob(values, rate).id).toBe(reverbImpulseBlob({ ...hall, dampHF: 0 }, rate).id);
    expect(reverbImpulseLength(values, rate)).toBe(impulseLength(hall, rate));
  });

  test('are resampled, and stretched by the room size', () => {
    // At half the rate, the step is 2, which leaves 4800 frames and the count. Double size makes
    // the step 1, hence 9600 frames.
    store('ir.wav', 96000, step(9601));
    const { ir } = reverbImpulseBlob(values, rate);
    expect([ir.length, ir[0], energyOf(ir.subarray(1)).toFixed(3)]).toEqual([4801, 1, '1.000']);
    expect(reverbImpulseBlob({ ...values, roomSize: 200 }, rate).ir).toHaveLength(9601);
  });

  test('are resampled without loss of high frequencies and without aliasing', () => {
    const read = (fileRate: number, sampleAt: (frame: number) => number) => {
      store(
        'ir.wav',
        fileRate,
        Float32Array.from({ length: 9600 }, (_, i) => sampleAt(i)),
      );
      return reverbImpulseBlob(values, rate).ir.subarray(1);
    };
    const click = read(44100, (i) => (i === 301 ? 1 : 0));
    expect(Math.abs(levelAt(click, 18_000) - levelAt(click, 1000))).toBeLessThan(0.2);
    // 30 kHz at a rate of 96 kHz. At 48 kHz it would alias to 18 kHz.
    const ultrasound = (i: number) => Math.sin((Math.PI * 30 * i) / 48);
    // The click dominates the energy, or normalization would amplify what is left of the tone. It
    // lands at frame 2400, outside the measured part.
    const clickAndTone = read(96000, (i) => ultrasound(i) + (i === 4800 ? 1 : 0));
    expect(Math.max(...clickAndTone.subarray(1000, 2000).map(Math.abs))).toBeLessThan(0.005);
  });

  test('of the same name are distinguished', () => {
    const first = reverbImpulseBlob(values, rate);
    store('ir.wav', rate, step(100));
    const second = reverbImpulseBlob(values, rate);
    expect(second.id).not.toBe(first.id);
    expect(second.ir).toHaveLength(100);
  });

  test('are found even if their names are truncated in the parameter', () => {
    const long = `${'x'.repeat(250)}.wav`;
    for (const name of [long, 'a', 'b', 'c', 'd']) store(name, rate, step(10));
    expect(listLoadedImpulses().slice(0, 5)).toEqual(['d', 'c', 'b', 'a', long.slice(0, 200)]);
    // A length of 10 shows that the file was found, as the Large Hall would have 145920 frames.
    expect(reverbImpulseLength({ ...values, impulseName: long.slice(0, 200) }, rate)).toBe(10);
  });
});
