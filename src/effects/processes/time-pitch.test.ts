import { describe, expect, test } from 'vitest';
import { levelAt, sine } from '../../../dsp/effects/test-effect';
import { manualPitchCorrection } from '../catalogue/manual-pitch-correction';
import { pitchBender } from '../catalogue/pitch-bender';
import { stretchPitch } from '../catalogue/stretch-pitch';
import type { EffectDefinition } from '../definition';
import { envelope } from '../params';
import { pitchBendRange } from '../pitch';
import type { RangeChannel } from '../range-job';
import { makeRange, runOver } from '../test-range';
import { correctPitch, envelopeCurve } from './time-pitch';

const rate = 44100;
const length = 10 * rate;
const tone = sine(440, -12, length, rate);

describe('time and pitch', () => {
  test.each<[string, EffectDefinition, Record<string, unknown>, number, number]>([
    ['stretches music', stretchPitch, { stretch: 150 }, 661_500, 440],
    ['stretches speech', stretchPitch, { algorithm: 1, stretch: 80 }, 352_800, 440],
    ['slows a tape down', stretchPitch, { algorithm: 2, stretch: 200, semitones: 5 }, 882_000, 220],
    ['raises the pitch', stretchPitch, { semitones: 12 }, length, 880],
    ['bends a tape', pitchBender, { envelope: envelope([0, 12], [1, 12]), range: 12 }, 220_500, 880],
    [
      'keeps the bend in its range',
      pitchBender,
      { envelope: envelope([0, -15], [1, -15]), range: 12, rangeMode: 1, tempo: 40 },
      2 * length,
      220,
    ],
    [
      'corrects the pitch and keeps the length',
      manualPitchCorrection,
      { envelope: envelope([0, 1200], [1, 1200]) },
      length,
      880,
    ],
  ])('%s', async (_, definition, values, expected, frequency) => {
    const { channels } = await runOver(definition, [tone, tone], values, { rate });
    expect(channels.map((samples) => samples.length)).toEqual([expected, expected]);
    const middle = channels[0].subarray(expected / 2, expected / 2 + 32_768);
    expect(levelAt(middle, frequency, rate)).toBeGreaterThan(-13.5);
  });

  test('keeps uncorrected audio, and crossfades into it without a drop in level', async () => {
    const chord = tone.map(
      (sample, i) => 0.5 * sample + 0.1 * Math.sin(0.09 * i) + 0.1 * Math.sin(0.031 * i),
    );
    const points = envelope([0, 0], [0.4, 0], [0.41, 300], [0.59, 300], [0.6, 0], [1, 0]);
    const run = (values: Record<string, unknown>) =>
      runOver(manualPitchCorrection, [chord, chord], values, { rate }).then(({ channels }) => channels[1]);
    const isAsItWas = (samples: Float32Array, from: number, to: number) =>
      chord.subarray(from, to).every((sample, i) => sample === samples[from + i]);
    expect(isAsItWas(await run({}), 0, length)).toBe(true);
    const corrected = await run({ envelope: points });
    expect(corrected).toHaveLength(length);
    expect(isAsItWas(corrected, 0, 0.39 * length)).toBe(true);
    expect(isAsItWas(corrected, 0.62 * length, length)).toBe(true);
    expect(levelAt(corrected.subarray(0.45 * length, 0.55 * length), 440 * 2 ** 0.25, rate)).toBeGreaterThan(
      -21,
    );
    const power = (samples: Float32Array) => samples.reduce((sum, sample) => sum + sample * sample, 0);
    for (let at = 0.39 * length; at < 0.62 * length; at += 2205) {
      const change = power(corrected.subarray(at, at + 2205)) / power(chord.subarray(at, at + 2205));
      expect(Math.abs(10 * Math.log10(change))).toBeLessThan(2.5);
    }
  });

  test('corrects a short note within a long range as it is drawn', async () => {
    const points = envelope([0, 0], [0.501, 0], [0.503, 1200], [0.517, 1200], [0.519, 0], [1, 0]);
    const values = { envelope: points, spline: true };
    const { channels } = await runOver(manualPitchCorrection, [tone], values, { rate });
    const note = channels[0].subarray(0.505 * length, 0.515 * length);
    expect(levelAt(note, 880, rate)).toBeGreaterThan(-13.5);
  });

  test('keeps the length of long ranges', async () => {
    const frames = 2 ** 25 + 3;
    let made = 0;
    const add = (samples: Float32Array) => {
      made += samples.length;
    };
    const channel: RangeChannel = {
      selected: true,
      read: async (from, to) => new Float32Array(to - from),
      write: add,
      transfer: add,
      keep: (from, to) => {
        made += to - from;
      },
    };
    const values = { ...manualPitchCorrection.defaults, envelope: envelope([0, 0], [0.999, 0], [1, 50]) };
    const job = { ...makeRange([tone]), channels: [channel], length: frames, params: [], extra: null };
    await correctPitch({ ...job, values });
    expect(made).toBe(frames);
  });

  test('stretches every channel of 5.1', async () => {
    const six = Array.from({ length: 6 }, (_, c) => sine(300 + 100 * c, -12, rate, rate));
    const { channels } = await runOver(stretchPitch, six, { stretch: 200 }, { rate });
    for (const [c, samples] of channels.entries()) {
      expect(samples).toHaveLength(2 * rate);
      expect(levelAt(samples.subarray(30_000, 62_768), 300 + 100 * c, rate)).toBeGreaterThan(-13.5);
    }
  });
});

test('converts envelopes to breakpoints for the engine', () => {
  const line = envelope([0, 0], [1, 12]);
  expect([...envelopeCurve(line, 1000, (v) => v, false)]).toEqual([0, 0, 1000, 12]);
  const smooth = envelopeCurve(line, 960, (v) => v, true);
  expect([...smooth.slice(32, 34), ...smooth.slice(-2)].map(Math.fround)).toEqual([480, 6, 960, 12]);
  expect(pitchBendRange({ range: 2, rangeMode: 1, bpmRange: 40, tempo: 90 })).toBeCloseTo(6.37, 2);
});
