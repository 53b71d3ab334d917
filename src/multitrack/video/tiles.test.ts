import { expect, test } from 'vitest';
import { createVideoClip } from '../../session/video';
import { videoTiles } from './tiles';

const sampleRate = 48_000;
const clip = createVideoClip({ sourceId: 'v', start: sampleRate, length: 100 * sampleRate });
const seconds = (perTile: number) => ({ fpp: (perTile * sampleRate) / 50, tileWidth: 50, sampleRate });

test('aligns thumbnails to a time grid that is independent of scrolling, and ends with the media', () => {
  const at = (start: number) => videoTiles(clip, { ...seconds(10), start, width: 1000 }, 100).tiles;
  const tiles = at(0);
  expect(tiles[0]).toEqual({ x: 5, time: 0 });
  expect(tiles.map(({ time }) => time % 8)).toEqual([...Array(9).fill(0), expect.closeTo(0)]);
  expect(at(30 * sampleRate).map(({ time }) => time)).toEqual(tiles.slice(2).map(({ time }) => time));
  const short = videoTiles(clip, { ...seconds(10), start: 0, width: 1000 }, 60).tiles.at(-1)!;
  expect(short.time).toBeCloseTo(60 - 1 / 60);
});

test('limits the step and the number of thumbnails, and returns none outside of the clip', () => {
  const fine = videoTiles(clip, { ...seconds(0.01), start: 0, width: 1e6 }, 100);
  expect([fine.step, fine.tiles.length]).toEqual([1 / 32, 400]);
  const place = { ...seconds(1), start: 200 * sampleRate, width: 1000 };
  expect(videoTiles(clip, place, 100).tiles).toEqual([]);
  expect(videoTiles(clip, { ...place, fpp: 0 }, 100)).toEqual({ tiles: [], step: 0 });
});
