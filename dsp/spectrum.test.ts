import { describe, expect, it } from 'vitest';
import { makeDsp } from '../tests/built-dsp';

const dsp = makeDsp();

const noise = Float32Array.from({ length: 40_000 }, (_, i) => Math.sin(i * i * 0.37) * 0.5);

describe('spectra', () => {
  it('measures a full-scale sine as 0 dB with every window', () => {
    for (const window of [0, 1, 2, 3, 4]) {
      const analyzer = dsp.analyzer(1024, window);
      const tone = Float32Array.from({ length: 2000 }, (_, i) => Math.sin((2 * Math.PI * 100 * i) / 1024));
      const levels = analyzer.frame(tone);
      expect(levels[100]).toBeCloseTo(0, 3);
      expect(levels[300]).toBeLessThan(-120);
      expect(analyzer.frame(new Float32Array(0)).every((level) => level === -200)).toBe(true);
      analyzer.free();
    }
  });

  it('agrees with the definition of the transform at every size', () => {
    for (let size = 256; size <= 16384; size *= 2) {
      const analyzer = dsp.analyzer(size, 4);
      const levels = analyzer.frame(noise);
      for (const bin of [0, 1, 37, size / 4 + 3, size / 2 - 1, size / 2]) {
        let [re, im] = [0, 0];
        for (let i = 0; i < size; i++) {
          const angle = (2 * Math.PI * ((i * bin) % size)) / size;
          re += noise[i] * Math.cos(angle);
          im += noise[i] * Math.sin(angle);
        }
        const share = bin === 0 || bin === size / 2 ? 1 : 2;
        expect(levels[bin]).toBeCloseTo(20 * Math.log10((share * Math.hypot(re, im)) / size), 1);
      }
      analyzer.free();
    }
  });

  it('writes a column of bytes per hop, with silence after the end', () => {
    const analyzer = dsp.analyzer(2048);
    const columns = analyzer.columns(noise, 3000, 15, -160);
    for (const column of [0, 7, 13, 14]) {
      const levels = analyzer.frame(noise.subarray(column * 3000));
      const bytes = columns.subarray(column * 1025, (column + 1) * 1025);
      const expected = levels.map((level) => 255 * (1 - Math.max(-160, level) / -160));
      expect(Math.max(...bytes.map((byte, bin) => Math.abs(byte - expected[bin])))).toBeLessThan(0.51);
    }
    analyzer.free();
  });

  it('averages frames as powers', () => {
    const { x } = dsp;
    const handle = x.spec_new(512, 0);
    const samples = dsp.copyIn(noise);
    const out = dsp.floats(257);
    x.spec_average(handle, samples.ptr, noise.length, 512, 20, out.ptr);
    const averages = out.view().slice();
    let sum = 0;
    for (let frame = 0; frame < 20; frame++) {
      x.spec_frame(handle, samples.ptr + 4 * 512 * frame, 512, out.ptr);
      sum += 10 ** (out.view()[40] / 10);
    }
    expect(averages[40]).toBeCloseTo(10 * Math.log10(sum / 20), 3);
    x.spec_free(handle);
    samples.free();
    out.free();
  });
});

describe('a time-frequency mask', () => {
  const size = 2048;
  const hop = 512;
  const bins = size / 2 + 1;
  const columns = 40;
  const length = (columns - 1) * hop + size;

  function blend(signal: Float32Array, weight: (column: number, bin: number) => number): Float32Array {
    const samples = dsp.copyIn(signal);
    const out = dsp.floats(length);
    const mask = dsp.copyIn(
      Float32Array.from({ length: columns * bins }, (_, i) => weight(Math.floor(i / bins), i % bins)),
    );
    dsp.x.spec_mask_blend(samples.ptr, length, out.ptr, mask.ptr, columns, size, hop, size / 2);
    const result = out.view().slice();
    for (const buffer of [samples, out, mask]) buffer.free();
    return result;
  }

  it('passes what it covers and is exactly silent elsewhere', () => {
    const low = Float32Array.from({ length }, (_, i) => Math.sin(i * 0.1));
    const high = Float32Array.from({ length }, (_, i) => Math.sin(i * 1.5));
    const both = low.map((sample, i) => sample + high[i]);
    const result = blend(both, (column, bin) => (column >= 10 && column < 30 && bin < 200 ? 1 : 0));
    for (let i = 14 * hop; i < 28 * hop; i++) expect(result[i]).toBeCloseTo(low[i], 4);
    expect(result.subarray(0, 10 * hop).every((sample) => sample === 0)).toBe(true);
    expect(result.subarray(29 * hop + size).every((sample) => sample === 0)).toBe(true);
  });
});
