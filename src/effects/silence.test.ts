import { describe, expect, test } from 'vitest';
import { deleteSilence, markAudio } from './catalogue/silence';
import { audioRegionMarkers, cutSilences, findSilences } from './silence';
import { runOver } from './test-range';

const rate = 48000;

/** Silence that contains sounds of constant level. Times and durations in seconds. */
function sounding(seconds: number, sounds: readonly (readonly [at: number, long: number])[]): Float32Array {
  const samples = new Float32Array(seconds * rate);
  for (const [at, long] of sounds) samples.fill(0.25, at * rate, (at + long) * rate);
  return samples;
}

const twoTones = sounding(4, [
  [0, 1],
  [3, 1],
]);

test('shortens the pause between two sounds, and adds a marker to both', async () => {
  const cut = await runOver(deleteSilence, [twoTones, new Float32Array(4 * rate)]);
  expect(cut.channels.map((channel) => channel.length)).toEqual([106560, 106560]);
  const { markers, channels } = await runOver(markAudio, [twoTones]);
  expect(channels[0]).toEqual(twoTones);
  expect(markers).toEqual([
    { start: 0, duration: 50880, name: 'Audio 01', type: 'cue' },
    { start: 141120, duration: 50880, name: 'Audio 02', type: 'cue' },
  ]);
});

test('deletes complete silence, and keeps steady sound', async () => {
  const steady = sounding(1, [[0, 1]]);
  expect((await runOver(deleteSilence, [steady])).channels[0]).toEqual(steady);
  expect((await runOver(deleteSilence, [sounding(1, [])])).channels[0]).toHaveLength(0);
  expect((await runOver(markAudio, [sounding(1, [])])).markers).toEqual([]);
});

test.each([
  [20, 2],
  [50, 1],
])('with a minimum of %i ms for audio, a click of 10 ms leaves %i silences', async (audioMin, count) => {
  const click = sounding(2, [[1, 0.01]]);
  const { markers } = await runOver(markAudio, [click], { audioMin, padding: 0 });
  expect(markers.length + 1).toBe(count);
});

describe('blocks', () => {
  const values = { silenceThreshold: -40, silenceMin: 15, audioThreshold: -30, audioMin: 10 };

  test('between the thresholds interrupt a sound', () => {
    const silent = [-60, -60, -60];
    const levels = (...sound: number[]) => Float32Array.of(...silent, ...sound, ...silent);
    expect(findSilences(levels(-20, -35, -20), 240, rate, 2100, values)).toEqual([[0, 2100]]);
    expect(findSilences(levels(-35, -20, -20), 240, rate, 2100, values)).toEqual([
      [0, 720],
      [1440, 2100],
    ]);
  });
});

test('keeps the requested margins around each cut', () => {
  const silences = [
    [0, 100],
    [200, 300],
    [400, 404],
    [900, 1000],
  ] as const;
  expect(cutSilences(silences, 1000, 5)).toEqual([
    [97, 202],
    [297, 902],
  ]);
  expect(audioRegionMarkers(silences, 1000, 50).map(({ start, duration }) => [start, duration])).toEqual([
    [50, 900],
  ]);
});
