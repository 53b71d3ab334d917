import { expect, test } from 'vitest';
import { levelAt, pinkNoise, sine } from '../../../dsp/effects/test-effect';
import { soundRemover } from '../catalogue/sound-remover';
import { effectParamVector } from '../chain-entry';
import type { SoundModel } from '../sound-model';
import { makeRange, runOver } from '../test-range';
import { normalizeValues } from '../values';

const rate = 48000;

async function learn(samples: Float32Array): Promise<SoundModel> {
  const values = normalizeValues(soundRemover, { complexity: 2 });
  const params = effectParamVector(soundRemover, values);
  const learned = await soundRemover.tasks!.learn!({ ...makeRange([samples]), values, params, extra: null });
  return { ...(learned as SoundModel), id: 1 };
}

const whistle = sine(3000, -20, rate);
const model = await learn(whistle);

test('learns an example in mono', () => {
  expect(model).toMatchObject({ rate, seconds: 1, bases: { fft: 2048, k: 2, learnIters: 100 } });
  expect(model.bases.w).toHaveLength(2 * 1025);
});

test('removes the sound from others, also at the boundary of two pieces', async () => {
  const length = 560_000;
  const noise = pinkNoise(length);
  const whistling = sine(3000, -20, length);
  const mixed = noise.map((sample, i) => sample + whistling[i]);
  const doc = { sampleRate: rate, soundModel: model };
  const { channels } = await runOver(soundRemover, [mixed], { complexity: 2, contentPasses: 20 }, { doc });
  expect(channels[0]).toHaveLength(length);
  for (const from of [100_000, 524_288]) {
    const range = [from, from + 16_384] as const;
    expect(levelAt(channels[0].subarray(...range), 3000)).toBeLessThan(-35);
    expect(levelAt(channels[0].subarray(...range), 300)).toBeGreaterThan(
      levelAt(noise.subarray(...range), 300) - 3,
    );
  }
});

test('throws without a learned model', async () => {
  await expect(runOver(soundRemover, [whistle])).rejects.toThrow('Learn a sound model first');
});
