import { describe, expect, test } from 'vitest';
import { builtModule, makeDsp } from '../../tests/built-dsp';

const dsp = makeDsp();

/** The exports that threads use by name. */
const contract = `
  memory mem_alloc mem_free
  fx_new fx_data fx_set fx_reset fx_latency fx_process fx_readout fx_free
  spec_new spec_frame spec_columns spec_average spec_free spec_mask_blend spec_heal
  resample_block_q rs_new_q rs_process rs_flush rs_free
  stats_block stats_bits stats_rms lufs_new lufs_lead lufs_push lufs_join lufs_result lufs_free
  lim_new lim_latency lim_process lim_free pitch_track special_peaks special_doppler
  tp_new tp_curve tp_push tp_available tp_pull tp_finish tp_free
  rs_noise_profile rs_sound_learn rs_sound_remove rs_declick rs_click_detect rs_fill_gap rs_declip
  flac_new flac_block_size flac_input flac_encode flac_output flac_streaminfo flac_free`;

test('the module has all documented exports, and no imports', () => {
  expect(WebAssembly.Module.imports(builtModule)).toEqual([]);
  const names = WebAssembly.Module.exports(builtModule).map(({ name }) => name);
  expect(names).toEqual(expect.arrayContaining(contract.trim().split(/\s+/)));
});

describe('DspModule', () => {
  test('compensates the latency of effects at any block size', () => {
    const hardLimiter = 30;
    const signal = Float32Array.from({ length: 1000 }, (_, i) => 0.5 * Math.sin(i * 0.1));
    for (const block of [8192, 100]) {
      const [result] = dsp.runEffect(hardLimiter, 48000, [signal], [0, 0, 5, 80, 1, 0], { tail: 50, block });
      expect(result.length).toBe(1050);
      expect(result.subarray(0, 1000)).toEqual(signal);
    }
  });

  test('frees all memory if an effect fails', () => {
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

  test('throws if memory is exhausted or an effect is unknown, and stays usable', () => {
    expect(() => dsp.floats(2 ** 30)).toThrow('Out of DSP memory');
    expect(() => dsp.runEffect(9999, 48000, [new Float32Array(1)], [])).toThrow('Unknown effect kind 9999');
    expect(dsp.stats(Float32Array.of(0.5, -1, 0.25, 0)).slice(0, 4)).toEqual([-1, 0.5, -0.25, 1.3125]);
  });

  test('allocates memory above 2 GiB', () => {
    const large = makeDsp();
    const low = large.floats(2 ** 29);
    const high = large.copyIn([1, 2, 3]);
    expect(high.ptr).toBeGreaterThan(2 ** 31);
    expect([...high.view()]).toEqual([1, 2, 3]);
    high.free();
    low.free();
  });
});
