import { describe, expect, it } from 'vitest';
import { dsp, makeEffect, pinkNoise, process, testKinds } from './test-effect';

const rate = 48000;
const length = 9000;
const left = Float32Array.from({ length }, (_, i) => Math.sin(i * 0.05) * 0.5);
const right = Float32Array.from({ length }, (_, i) => Math.cos(i * 0.03) * 0.3);

describe.each(testKinds)('$name', ({ kind, from, to, settling = 0, neutral, data, neutralData }) => {
  it('gives the same output for blocks of any size, and after a reset', () => {
    const effect = makeEffect(kind, from, { data });
    const first = process(effect, [left, right], [8192]);
    dsp.x.fx_reset(effect);
    expect(process(effect, [left, right], [1, 7, 128, 1000])).toEqual(first);
    dsp.x.fx_free(effect);
  });

  it('ramps to new settings without a click', () => {
    const effect = makeEffect(kind, from, { data });
    const steady = new Float32Array(length + settling).fill(0.5);
    const before = process(effect, [steady, steady], [8192]);
    to.forEach((value, index) => dsp.x.fx_set(effect, index, value));
    const after = process(effect, [steady, steady], [100]);
    const settled = makeEffect(kind, to, { data });
    const expected = process(settled, [steady, steady], [8192]);
    after.forEach((channel, c) => {
      let last = before[c][steady.length - 1];
      for (const sample of channel) {
        expect(Math.abs(sample - last)).toBeLessThan(0.01);
        last = sample;
      }
      expect(last).toBeCloseTo(expected[c][steady.length - 1], 4);
    });
    dsp.x.fx_free(effect);
    dsp.x.fx_free(settled);
  });

  it('replaces invalid samples by silence', () => {
    const effect = makeEffect(kind, from, { data });
    const unsound = left.slice();
    unsound.set([Number.NaN, Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY, 1e-42], 1000);
    const silent = left.slice().fill(0, 1000, 1004);
    const result = process(effect, [unsound, right], [512]);
    dsp.x.fx_reset(effect);
    expect(result).toEqual(process(effect, [silent, right], [512]));
    dsp.x.fx_free(effect);
  });

  it.runIf(neutral)('only delays at its neutral settings', () => {
    for (const rate of [44100, 48000, 96000]) {
      const effect = makeEffect(kind, neutral!, { rate, data: neutralData ?? data });
      const latency = dsp.x.fx_latency(effect);
      const input = [pinkNoise(rate), pinkNoise(rate, 7)];
      const output = process(effect, input, [128]);
      dsp.x.fx_free(effect);
      input.forEach((samples, c) => {
        const change = samples.subarray(0, rate - latency).reduce((max, sample, i) => {
          return Math.max(max, Math.abs(output[c][i + latency] - sample));
        }, 0);
        expect(20 * Math.log10(change + 1e-12), `channel ${c} at ${rate} Hz`).toBeLessThan(-100);
      });
    }
  });

  it('leaks no memory', () => {
    const scratch = dsp.floats(256);
    const values = dsp.floats(100);
    const round = () => {
      const effect = makeEffect(kind, from, { data });
      dsp.x.fx_data(effect, 0, values.ptr, 100);
      dsp.x.fx_process(effect, scratch.ptr, 128);
      dsp.x.fx_free(effect);
    };
    round();
    const size = dsp.memory.byteLength;
    for (let i = 0; i < 10_000; i++) round();
    expect(dsp.memory.byteLength).toBe(size);
    scratch.free();
    values.free();
  });
});

describe('channel routing', () => {
  it.each([
    { name: 'Amplify', kind: 1, params: [20, -20, 0], from: [0.1, 0.5], to: [1, 0.05] },
    { name: 'Swap Channels', kind: 37, params: [0, 100, 0, 100, 0, 0], from: [0.1, 0.5], to: [0.5, 0.1] },
    { name: 'Mid and Side', kind: 37, params: [50, 50, 0, 50, -50, 0], from: [0.8, 0.2], to: [0.5, 0.3] },
    { name: 'Invert Right', kind: 37, params: [100, 0, 0, 0, 100, 1], from: [0.8, 0.2], to: [0.8, -0.2] },
    { name: 'Neutral', kind: 110, params: [0, 100, 0], from: [0.8, 0.2], to: [0.8, 0.2] },
    { name: 'Fold to Mono', kind: 110, params: [0, 0, 0], from: [0.8, 0.2], to: [0.5, 0.5] },
    { name: 'Double width', kind: 110, params: [0, 200, 0], from: [0.8, 0.2], to: [1.1, -0.1] },
    { name: 'Centre to the right', kind: 110, params: [100, 100, 0], from: [0.5, 0.5], to: [0, 0.70711] },
  ])('$name', ({ kind, params, from, to }) => {
    const channels = from.map((level) => new Float32Array(10).fill(level));
    const result = dsp.runEffect(kind, rate, channels, params);
    expect(result[0][9]).toBeCloseTo(to[0], 5);
    expect(result[1][9]).toBeCloseTo(to[1], 5);
  });

  it('rejects unknown kinds and invalid settings', () => {
    expect(dsp.x.fx_new(9999, rate, 2)).toBe(0);
    expect(dsp.x.fx_new(1, rate, 0)).toBe(0);
    expect(dsp.x.fx_new(1, Number.NaN, 2)).toBe(0);
  });
});
