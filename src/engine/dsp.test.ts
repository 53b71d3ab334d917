import { describe, expect, it } from 'vitest';
import { builtModule, makeDsp } from '../../tests/built-dsp';

const dsp = makeDsp();

it('needs nothing from its host', () => {
  expect(WebAssembly.Module.imports(builtModule)).toEqual([]);
});

describe('DspModule', () => {
  it('keeps the output in time with the input, whatever the latency and the block', () => {
    const hardLimiter = 30;
    const signal = Float32Array.from({ length: 1000 }, (_, i) => 0.5 * Math.sin(i * 0.1));
    for (const block of [8192, 100]) {
      const [result] = dsp.runEffect(hardLimiter, 48000, [signal], [0, 0, 5, 80, 1, 0], { tail: 50, block });
      expect(result.length).toBe(1050);
      expect(result.subarray(0, 1000)).toEqual(signal);
    }
  });

  it('gives back what it had when a step fails', () => {
    const signal = new Float32Array(100_000);
    const fail = () =>
      dsp.runEffect(1, 48000, [signal], [0, 0, 1], {
        block: 1 << 20,
        onProgress: () => {
          throw new Error('Cancelled');
        },
      });
    expect(fail).toThrow('Cancelled');
    const size = dsp.memory.byteLength;
    for (let i = 0; i < 50; i++) expect(fail).toThrow('Cancelled');
    expect(dsp.memory.byteLength).toBe(size);
  });

  it('says when memory or an effect is missing, and goes on', () => {
    expect(() => dsp.floats(2 ** 30)).toThrow('Out of DSP memory');
    expect(() => dsp.runEffect(9999, 48000, [new Float32Array(1)], [])).toThrow('Unknown effect kind 9999');
    expect(dsp.stats(Float32Array.of(0.5, -1, 0.25, 0)).slice(0, 4)).toEqual([-1, 0.5, -0.25, 1.3125]);
  });

  it('reaches blocks above 2 GiB', () => {
    const large = makeDsp();
    const low = large.floats(2 ** 29);
    const high = large.copyIn([1, 2, 3]);
    expect(high.ptr).toBeGreaterThan(2 ** 31);
    expect([...high.view()]).toEqual([1, 2, 3]);
    high.free();
    low.free();
  });
});
