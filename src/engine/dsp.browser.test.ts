import { expect, test, vi } from 'vitest';
import { compileDspModule, loadDsp } from './dsp';

test('loads the module once, and retries after a failure', async () => {
  const fetched = vi.spyOn(globalThis, 'fetch').mockRejectedValueOnce(new TypeError('offline'));
  await expect(loadDsp()).rejects.toThrow('try again');
  const dsp = await loadDsp();
  expect(await loadDsp()).toBe(dsp);
  await compileDspModule();
  expect(fetched).toHaveBeenCalledTimes(2);
  fetched.mockRestore();

  const tone = Float32Array.from({ length: 4800 }, (_, i) => Math.sin(i * 0.1));
  expect(dsp.resample(tone, 48000, 44100)).toHaveLength(4410);
});
