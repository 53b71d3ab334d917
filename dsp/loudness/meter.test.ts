import { describe, expect, it } from 'vitest';
import { makeDsp } from '../../tests/built-dsp';

const dsp = makeDsp();
const rate = 48000;

/** Measures channels that arrive in blocks of an odd size. */
function measure(channels: readonly Float32Array[], sampleRate = rate) {
  const block = 10_007;
  const meter = dsp.x.lufs_new(sampleRate, channels.length);
  const input = dsp.floats(block * channels.length);
  const out = dsp.floats(6 + 2 * channels.length);
  for (let start = 0; start < channels[0].length; start += block) {
    const frames = Math.min(block, channels[0].length - start);
    channels.forEach((channel, c) => input.view().set(channel.subarray(start, start + frames), c * frames));
    dsp.x.lufs_push(meter, input.ptr, frames);
  }
  dsp.x.lufs_result(meter, out.ptr);
  const [integrated, range, momentary, shortTerm, maxMomentary, maxShortTerm, ...peaks] = out.view();
  dsp.x.lufs_free(meter);
  input.free();
  out.free();
  const truePeaks = peaks.slice(0, channels.length);
  const samplePeaks = peaks.slice(channels.length);
  return {
    integrated,
    range,
    momentary,
    shortTerm,
    maxMomentary,
    maxShortTerm,
    truePeaks,
    samplePeaks,
  };
}

const decibels = (level: number) => 20 * Math.log10(level);

/** A 1 kHz sine with successive levels in dB, each for some seconds. */
function tone(steps: readonly [seconds: number, level: number][], sampleRate = rate): Float32Array {
  const pieces = steps.map(([seconds, level]) => {
    const amplitude = 10 ** (level / 20);
    return Float32Array.from({ length: Math.round(seconds * sampleRate) }, (_, i) => {
      return amplitude * Math.sin((2000 * Math.PI * i) / sampleRate);
    });
  });
  const samples = new Float32Array(pieces.reduce((length, piece) => length + piece.length, 0));
  let start = 0;
  for (const piece of pieces) {
    samples.set(piece, start);
    start += piece.length;
  }
  return samples;
}

function stereo(...steps: [seconds: number, level: number][]): Float32Array[] {
  const channel = tone(steps);
  return [channel, channel];
}

const silence = Number.NEGATIVE_INFINITY;

describe('the signals of EBU Tech 3341', () => {
  it.each([
    { signal: 1, channels: stereo([20, -23]), loudness: -23 },
    { signal: 2, channels: stereo([20, -33]), loudness: -33 },
    { signal: 3, channels: stereo([10, -36], [60, -23], [10, -36]), loudness: -23 },
    { signal: 4, channels: stereo([10, -72], [10, -36], [60, -23], [10, -36], [10, -72]), loudness: -23 },
    { signal: 5, channels: stereo([20, -26], [20.1, -20], [20, -26]), loudness: -23 },
    { signal: 6, channels: [-28, -28, -24, 0, -30, -30].map((level) => tone([[20, level]])), loudness: -23 },
  ])('$signal reads $loudness LUFS', ({ channels, loudness }) => {
    expect(Math.abs(measure(channels).integrated - loudness)).toBeLessThan(0.1);
  });

  it('9 and 12 have a constant short-term and momentary loudness', () => {
    const slow = measure(
      stereo(
        ...new Array(5)
          .fill([
            [1.34, -20],
            [1.66, -30],
          ])
          .flat(),
      ),
    );
    const fast = measure(
      stereo(
        ...new Array(25)
          .fill([
            [0.18, -20],
            [0.22, -30],
          ])
          .flat(),
      ),
    );
    for (const loudness of [slow.shortTerm, slow.maxShortTerm, fast.momentary, fast.maxMomentary]) {
      expect(Math.abs(loudness + 23)).toBeLessThan(0.1);
    }
  });

  it('10 and 13 measure a burst at any position', () => {
    for (let i = 0; i < 20; i++) {
      const long = measure(stereo([0.15 * i, silence], [3, -23], [1, silence]));
      const short = measure(stereo([0.02 * i, silence], [0.4, -23], [1, silence]));
      expect(Math.abs(long.maxShortTerm + 23)).toBeLessThan(0.1);
      expect(Math.abs(short.maxMomentary + 23)).toBeLessThan(0.1);
    }
  });

  it.each([
    { signal: 15, period: 4, phase: 0, amplitude: 0.5, peak: -6 },
    { signal: 16, period: 4, phase: 45, amplitude: 0.5, peak: -6 },
    { signal: 17, period: 6, phase: 60, amplitude: 0.5, peak: -6 },
    { signal: 18, period: 8, phase: 67.5, amplitude: 0.5, peak: -6 },
    { signal: 19, period: 4, phase: 45, amplitude: 1.41, peak: 3 },
  ])('$signal reads $peak dBTP', ({ period, phase, amplitude, peak }) => {
    const channel = sine(1 / period, phase / 360, amplitude);
    const reading = decibels(measure([channel]).truePeaks[0]);
    expect(reading).toBeGreaterThan(peak - 0.4);
    expect(reading).toBeLessThan(peak + 0.2);
  });
});

it('weights surround channels, also those of four channels', () => {
  const channels = [silence, silence, -23, -23].map((level) => tone([[2, level]]));
  expect(measure(channels).integrated).toBeCloseTo(-23 + 10 * Math.log10(1.41), 1);
});

it.each([
  { range: 10, levels: [-20, -30] },
  { range: 5, levels: [-20, -15] },
  { range: 20, levels: [-40, -20] },
  { range: 15, levels: [-50, -35, -20, -35, -50] },
])('reads a loudness range of $range LU for EBU Tech 3342', ({ range, levels }) => {
  const channels = stereo(...levels.map((level): [number, number] => [20, level]));
  expect(Math.abs(measure(channels).range - range)).toBeLessThan(1);
});

it.each([11025, 44100, 96000, 192000])('reads the same loudness at %i Hz', (sampleRate) => {
  const channel = tone([[2, -23]], sampleRate);
  expect(Math.abs(measure([channel, channel], sampleRate).integrated + 23)).toBeLessThan(0.1);
});

it('measures at sample rates below the shelf of its filter', () => {
  const whale = (sampleRate: number) =>
    Float32Array.from({ length: 2 * sampleRate }, (_, i) => 0.2 * Math.sin((104 * Math.PI * i) / sampleRate));
  expect(measure([whale(2000)], 2000).integrated).toBeCloseTo(measure([whale(rate)]).integrated, 1);
});

/** A sine that fades in and out, so that no edge exceeds its peak. */
function sine(frequency: number, phase: number, amplitude: number): Float32Array {
  const length = 4000;
  return Float32Array.from({ length }, (_, i) => {
    const fade = Math.min(1, i / 500, (length - i) / 500);
    return fade * amplitude * Math.sin(2 * Math.PI * (frequency * i + phase));
  });
}

it('measures true peaks within 0.2 dB at all frequencies and phases', () => {
  for (let frequency = 0.005; frequency < 0.45; frequency += 0.0147) {
    for (let phase = 0; phase < 0.5; phase += 0.05) {
      const reading = measure([sine(frequency, phase, 1)]).truePeaks[0];
      expect(Math.abs(decibels(reading))).toBeLessThan(0.2);
    }
  }
});

it('measures silence, and ignores invalid samples', () => {
  const channel = new Float32Array(rate);
  channel.set([Number.NaN, Number.POSITIVE_INFINITY, 0.5], 1000);
  const reading = measure([new Float32Array(rate), channel]);
  expect(reading.samplePeaks).toEqual([0, 0.5]);
  expect(Number.isFinite(reading.truePeaks[1])).toBe(true);
  const nothing = measure([new Float32Array(rate)]);
  expect(nothing.integrated).toBeLessThanOrEqual(-999);
  expect(nothing.maxShortTerm).toBeLessThanOrEqual(-999);
  expect(nothing.range).toBe(0);
});

it('gives the same result for parts that were measured separately', () => {
  // Its loudness changes all the time, and the cut is at a peak between two samples.
  const channel = Float32Array.from({ length: 8 * rate }, (_, i) => {
    return (0.2 + (0.6 * i) / (8 * rate)) * Math.sin((Math.PI * (i + 0.5)) / 2) * Math.sin(i / 7000) ** 2;
  });
  const whole = measure([channel]);
  const buffer = dsp.copyIn(channel);
  const at = (second: number) => buffer.ptr + 4 * second * rate;
  const hops = dsp.floats(800);
  const out = dsp.floats(8);
  const parts = [
    { start: 0, lead: 0, seconds: 5 },
    { start: 5, lead: 1, seconds: 3 },
  ];
  const truePeaks = parts.map(({ start, lead, seconds }) => {
    const meter = dsp.x.lufs_new(rate, 1);
    dsp.x.lufs_lead(meter, at(start - lead), lead * rate);
    const count = dsp.x.lufs_push(meter, at(start), seconds * rate, hops.ptr + 400 * start);
    expect(count).toBe(100 * seconds);
    const end = start + seconds;
    dsp.x.lufs_result(meter, out.ptr, at(end), end < 8 ? 32 : 0);
    dsp.x.lufs_free(meter);
    return out.view()[6];
  });
  const joined = dsp.x.lufs_new(rate, 1);
  dsp.x.lufs_join(joined, hops.ptr, 800);
  dsp.x.lufs_result(joined, out.ptr);
  dsp.x.lufs_free(joined);
  const [integrated, range, momentary, shortTerm, maxMomentary, maxShortTerm] = out.view();
  expect(integrated).toBeCloseTo(whole.integrated, 4);
  expect(range).toBeCloseTo(whole.range, 4);
  expect(momentary).toBeCloseTo(whole.momentary, 4);
  expect(shortTerm).toBeCloseTo(whole.shortTerm, 4);
  expect(maxMomentary).toBeCloseTo(whole.maxMomentary, 4);
  expect(maxShortTerm).toBeCloseTo(whole.maxShortTerm, 4);
  expect(Math.max(...truePeaks)).toBeCloseTo(whole.truePeaks[0], 6);
});
