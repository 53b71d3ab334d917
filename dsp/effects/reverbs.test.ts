import { describe, expect, it } from 'vitest';
import { surroundReverb } from '../../src/effects/catalogue/convolution-reverb';
import { fullReverb } from '../../src/effects/catalogue/full-reverb';
import { effectParamVector } from '../../src/effects/chain-entry';
import { normalizeValues } from '../../src/effects/values';
import {
  applyEffect,
  dsp,
  levelAt,
  makeEffect,
  pinkNoise,
  process,
  sine,
  type TestKind,
} from './test-effect';

const rate = 48000;

interface Room {
  kind: number;
  params: readonly number[];
  data?: TestKind['data'];
}

/** A medium-sized room with its reverberation only. */
const studio: Room = { kind: 80, params: [50, 1500, 0, 100, 20000, 20, 50, 80, 0, 100] };
const plain: Room = { kind: 81, params: [1500, 0, 0, 20000, 10, 80, 0, 100, 0, 0] };

/** Renders the output of a reverb for the same or different sound on both sides. */
function render({ kind, params, data }: Room, left: Float32Array, right = left): Float32Array[] {
  const effect = makeEffect(kind, params, { data });
  const result = process(effect, [left, right], [8192]);
  dsp.x.fx_free(effect);
  return result;
}

function click(seconds: number): Float32Array {
  const samples = new Float32Array(seconds * rate);
  samples[0] = 1;
  return samples;
}

function power(samples: Float32Array, from = 0, to = samples.length / rate): number {
  const part = samples.subarray(from * rate, to * rate);
  return part.reduce((sum, sample) => sum + sample * sample, 0) / part.length;
}

/** The mean level in the octave around a frequency. */
function octaveLevel(samples: Float32Array, frequency: number): number {
  const powers = Array.from(
    { length: 40 },
    (_, i) => 10 ** (levelAt(samples, frequency * 2 ** (i / 39 - 0.5)) / 10),
  );
  return 10 * Math.log10(powers.reduce((sum, value) => sum + value) / powers.length);
}

describe('a room', () => {
  it('decays in its decay time, and faster at damped frequencies', () => {
    const [tail] = render(studio, click(2));
    const decayAt = (frequency: number) => {
      const [early, late] = [0.2, 0.8].map((from) => tail.subarray(from * rate, (from + 0.2) * rate));
      return (60 * 0.6) / (octaveLevel(early, frequency) - octaveLevel(late, frequency));
    };
    expect(decayAt(500)).toBeGreaterThan(1.35);
    expect(decayAt(500)).toBeLessThan(1.65);
    expect(decayAt(8000)).toBeLessThan(1);
  });

  it.each([
    { name: 'small', decay: 400 },
    { name: 'middle', decay: 1500 },
    { name: 'large', decay: 8000 },
  ])('has a tail without resonances when it is $name', ({ decay }) => {
    const room = { kind: 80, params: [50, decay, 0, 100, 20000, 20, 0, 80, 0, 100] };
    const analyzer = dsp.analyzer(16384);
    render(room, click(1)).forEach((side) => {
      // With its decay compensated, a tail without resonances is noise.
      const fall = (3 * Math.LN10 * 1000) / (decay * rate);
      const tail = side.subarray(0.1 * rate).map((sample, i) => sample * Math.exp(i * fall));
      const levels = analyzer.frame(tail).subarray(35, 1400);
      const mean = levels.reduce((sum, level) => sum + level) / levels.length;
      const spread = Math.sqrt(levels.reduce((sum, level) => sum + (level - mean) ** 2, 0) / levels.length);
      // For noise, these are 5.6 and 12 dB.
      expect(spread).toBeLessThan(7.2);
      expect(Math.max(...levels) - mean).toBeLessThan(18);
    });
    analyzer.free();
  });

  it('preserves the level at any decay time', () => {
    const noise = pinkNoise(8 * rate);
    const other = pinkNoise(8 * rate, 7);
    const levels = [200, 1500, 9000].map((decay) => {
      const [left] = render({ ...plain, params: [decay, ...plain.params.slice(1)] }, noise, other);
      return 10 * Math.log10(power(left, 4) / power(noise, 4));
    });
    levels.forEach((level) => expect(Math.abs(level)).toBeLessThan(4));
    expect(Math.max(...levels) - Math.min(...levels)).toBeLessThan(2);
  });

  it('decays to exact silence', () => {
    const effect = makeEffect(80, [0, 100, 50, 100, 8000, 80, 50, 80, 90, 40]);
    process(effect, [click(1), click(1)], [8192]);
    const silence = new Float32Array(4 * rate);
    const [rest] = process(effect, [silence, silence], [8192]);
    expect(rest.subarray(3 * rate).every((sample) => sample === 0)).toBe(true);
    dsp.x.fx_free(effect);
  });

  it('changes its size without a click', () => {
    const effect = makeEffect(80, [80, 3000, 50, 100, 8000, 80, 50, 80, 0, 100]);
    const tone = sine(440, -12, rate / 2);
    process(effect, [tone, tone], [128]);
    [20, 600, 80, 30, 4000, 200, 20, 40].forEach((value, index) => dsp.x.fx_set(effect, index, value));
    const [changed] = process(effect, [tone, tone], [128]);
    // A tone is predictable from two successive samples. A click is not.
    const turn = 2 * Math.cos((2 * Math.PI * 440) / rate);
    for (let i = 2; i < changed.length; i++) {
      expect(Math.abs(changed[i] - turn * changed[i - 1] + changed[i - 2])).toBeLessThan(1e-3);
    }
    dsp.x.fx_free(effect);
  });
});

describe('Reverb', () => {
  it('starts after its pre-delay and builds up in its attack time', () => {
    const [late] = render({ ...plain, params: [1500, 100, 0, ...plain.params.slice(3)] }, click(1));
    expect(late.findIndex((sample) => Math.abs(sample) > 1e-3) / rate).toBeCloseTo(0.1, 2);
    const [slow] = render({ ...plain, params: [1500, 0, 500, ...plain.params.slice(3)] }, click(1));
    const steps = [0, 0.1, 0.2, 0.3, 0.4].map((from) => power(slow, from, from + 0.1));
    expect(steps).toEqual(steps.toSorted((a, b) => a - b));
  });

  it('sums its inputs', () => {
    const sides = (sum: number) => {
      const room = { ...plain, params: [...plain.params.slice(0, 9), sum] };
      const [left, right] = render(room, click(0.5), new Float32Array(rate / 2));
      return 10 * Math.log10(power(left, 0, 0.03) / power(right, 0, 0.03));
    };
    expect(sides(0)).toBeGreaterThan(6);
    expect(Math.abs(sides(1))).toBeLessThan(2);
  });
});

describe('Full Reverb', () => {
  const room = (changes: Record<string, number | boolean>): Room => {
    const values = normalizeValues(fullReverb, { dry: 0, reverb: 0, early: 0, ...changes });
    return { kind: 82, params: effectParamVector(fullReverb, values) };
  };

  it('equalizes the reverberation by its curve', () => {
    const colours = { lowShelfGain: 6, midGain: -9, midQ: 3, highShelfGain: 4 };
    const [plain] = render(room({ reverb: 100, highShelfGain: 0 }), click(2));
    const [coloured] = render(room({ reverb: 100, ...colours }), click(2));
    const frequencies = [60, 180, 1200, 3000, 9000];
    const drawn = fullReverb.response!(normalizeValues(fullReverb, colours), frequencies, rate);
    frequencies.forEach((frequency, i) => {
      const change = octaveLevel(coloured, frequency) - octaveLevel(plain, frequency);
      const around = [-0.5, -0.25, 0, 0.25, 0.5].map((octaves) => frequency * 2 ** octaves);
      const near = fullReverb.response!(normalizeValues(fullReverb, colours), around, rate);
      expect(change).toBeGreaterThan(Math.min(...near, drawn[i]) - 0.5);
      expect(change).toBeLessThan(Math.max(...near, drawn[i]) + 0.5);
    });
  });

  it('pans the early reflections, and the dry sound, if asked', () => {
    const balance = (changes: Record<string, number | boolean>) => {
      const [left, right] = render(room(changes), click(0.5));
      return 10 * Math.log10(power(right) / power(left));
    };
    expect(balance({ early: 100, location: -100 })).toBeLessThan(-2);
    expect(Math.abs(balance({ early: 100 }))).toBeLessThan(1);
    expect(balance({ early: 100, location: 100 })).toBeGreaterThan(2);
    expect(balance({ dry: 100, location: 100 })).toBeCloseTo(0);
    expect(balance({ dry: 100, location: 100, includeDirect: true })).toBeGreaterThan(10);
  });
});

describe('Convolution Reverb', () => {
  const wet = [2, 100, 100, 0, 30, 0, 100, 0, 100, 50, 0, 0];
  /** Echoes on either side of each border between partitions. */
  const echoes = [0, 127, 128, 1791, 1792, 16127, 16128, 24000, 60000];
  const impulse = (gain: number) => {
    const values = new Float32Array(1 + 2 * 70000);
    values[0] = 2;
    echoes.forEach((echo, i) => {
      values[1 + echo] = gain / (i + 1);
      values[1 + 70000 + echo] = -gain / (i + 1);
    });
    return values;
  };
  const send = (effect: number, gain: number) => {
    const table = dsp.copyIn(impulse(gain));
    dsp.x.fx_data(effect, 0, table.ptr, table.n);
    table.free();
  };
  const expected = (samples: Float32Array, gain: number, at: number) =>
    echoes.reduce((sum, echo, i) => sum + ((samples[at - 256 - echo] ?? 0) * gain) / (i + 1), 0);

  it('convolves with all partitions of an impulse response', () => {
    const noise = pinkNoise(2 * rate);
    const data = [{ slot: 0, values: [...impulse(0.5)] }];
    const [left, right] = render({ kind: 83, params: wet, data }, noise);
    for (let at = 0; at < noise.length; at += 97) {
      expect(left[at]).toBeCloseTo(expected(noise, 0.5, at), 5);
      expect(right[at]).toBeCloseTo(-expected(noise, 0.5, at), 5);
    }
  });

  it('crossfades to a new impulse response without losing earlier sound', () => {
    const effect = makeEffect(83, wet, { data: [{ slot: 0, values: [...impulse(0.5)] }] });
    const noise = pinkNoise(4 * rate);
    const blocks = { first: noise.subarray(0, rate * 1.5), rest: noise.subarray(rate * 1.5) };
    process(effect, [blocks.first, blocks.first], [128]);
    // Of several impulse responses in succession, the last one applies.
    for (const gain of [0.1, 0.2, 1]) send(effect, gain);
    const [changed] = process(effect, [blocks.rest, blocks.rest], [128]);
    dsp.x.fx_free(effect);
    const settled = rate * 1.5;
    for (let i = 0; i < changed.length; i += 97) {
      const at = blocks.first.length + i;
      if (i < 1000) expect(changed[i]).toBeCloseTo(expected(noise, 0.5, at), 5);
      if (i > settled) expect(changed[i]).toBeCloseTo(expected(noise, 1, at), 5);
    }
  });

  it('applies new impulse responses while a control is dragged', () => {
    const effect = makeEffect(83, wet, { data: [{ slot: 0, values: [...impulse(0.1)] }] });
    const noise = pinkNoise(rate / 20);
    const levels = Array.from({ length: 50 }, (_, step) => {
      if (step >= 20) send(effect, 1 + step / 50);
      return power(process(effect, [noise, noise], [128])[0]);
    });
    dsp.x.fx_free(effect);
    expect(levels[49]).toBeGreaterThan(20 * levels[19]);
  });

  it('starts with the latest impulse response after a reset', () => {
    const effect = makeEffect(83, wet, { data: [{ slot: 0, values: [...impulse(0.5)] }] });
    const noise = pinkNoise(rate);
    process(effect, [noise, noise], [128]);
    send(effect, 1);
    dsp.x.fx_reset(effect);
    const [left] = process(effect, [noise, noise], [128]);
    dsp.x.fx_free(effect);
    for (let at = 0; at < noise.length; at += 97) expect(left[at]).toBeCloseTo(expected(noise, 1, at), 5);
  });

  it('outputs reverberation to all six speakers, and the dry sound only to its own', () => {
    const surround = [4, 50, 100, 70, 73, 0, 100, 0, 100, 50, 0, 0, 0, 100, 0];
    const effect = makeEffect(83, surround, { channels: 6, data: [{ slot: 0, values: [1, 1] }] });
    const silence = new Float32Array(rate / 4);
    const channels = process(effect, [click(0.25), silence, silence, silence, silence, silence], [128]);
    dsp.x.fx_free(effect);
    expect(channels[0][256]).toBeGreaterThan(0.5);
    expect(channels[1].every((sample) => Math.abs(sample) < 1e-6)).toBe(true);
    for (const speaker of [2, 3, 4]) expect(power(channels[speaker])).toBeGreaterThan(1e-9);
  });

  it('preserves the loudness of a 5.1 mix', () => {
    const mix = [0, 1, 2, 3, 4, 5].map((seed) => pinkNoise(2 * rate, seed + 1));
    const wet = applyEffect(surroundReverb, { impulse: 0 }, mix);
    const loudness = (channels: readonly Float32Array[]) =>
      channels.reduce((sum, channel) => sum + power(channel, 1, 2), 0);
    expect(Math.abs(10 * Math.log10(loudness(wet) / loudness(mix)))).toBeLessThan(3);
  });
});
