import { expect, it } from 'vitest';
import { getLoadedImpulse, listLoadedImpulses } from './loaded-impulses';
import { restoreSavedImpulses, saveImpulse } from './saved-impulses';

it('brings back the four files saved last', async () => {
  const pause = () => new Promise((resolve) => setTimeout(resolve, 2));
  for (const [i, name] of ['a', 'b', 'c', 'd', 'a', 'e'].entries()) {
    await pause();
    expect(await saveImpulse(name, { rate: 44100, channels: [Float32Array.of(i)] })).toBe(true);
  }
  expect(await restoreSavedImpulses()).toEqual(['e', 'a', 'd', 'c']);
  expect(listLoadedImpulses()).toEqual(['e', 'a', 'd', 'c']);
  expect(getLoadedImpulse('a')).toMatchObject({ rate: 44100, channels: [Float32Array.of(4)] });
});
