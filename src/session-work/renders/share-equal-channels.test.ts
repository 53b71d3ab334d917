import { expect, test } from 'vitest';
import { shareEqualChannels } from './share-equal-channels';

test('keeps no memory for silence and for sides that are equal', () => {
  const [left, right, center, other] = [[1, 2], [1, 2], [0, 0], [1, 3]].map((samples) => Float32Array.from(samples)); // biome-ignore format: a mix
  const { channels, unused } = shareEqualChannels([left, right, center, other]);
  expect(channels.map((channel) => [...channel.toArray()])).toEqual([[1, 2], [1, 2], [0, 0], [1, 3]]); // biome-ignore format: a mix
  expect(channels.map(({ pieces }) => pieces[0].block.data)).toEqual([left, left, expect.anything(), other]);
  expect(unused).toEqual([right, center]);
});
