import { expect, test } from 'vitest';
import { type MixPasteOptions, mixPaste } from './mix-paste';
import { SampleChannel } from './samples';
import { createState, samplesOf } from './test-audio';

const constant = (length: number, value: number) => createState(Array<number>(length).fill(value));

test.each<[string, MixPasteOptions, number[]]>([
  ['overlap', { type: 'overlap', existing: 0 }, [0.39969, 0.32469, 0.25, 0.39969]],
  ['modulate', { type: 'modulate' }, [0.399375, 0.249375, 0.1, 0.399375]],
  ['overwrite', { type: 'overwrite' }, [0.39969, 0.32469, 0.25, 0.39969]],
])('%s with a crossfade of 5 ms', async (_, options, expected) => {
  const mixed = await mixPaste(constant(4000, 0.4), 500, constant(1000, 0.25), {
    ...options,
    fadeFrames: 240,
  });
  const [result] = samplesOf(mixed);
  expect(result).toHaveLength(4000);
  for (const [i, frame] of [0, 120, 500, 999].entries())
    expect(result[500 + frame]).toBeCloseTo(expected[i], 5);
  expect([result[499], result[1500]]).toEqual([result[0], result[0]]);
});

test('loops beyond the end extend all channels, but are only mixed into the enabled ones', async () => {
  const state = createState([1, 1, 1], [2, 2, 2]);
  const mixed = await mixPaste(state, 2, createState([4, 8]), {
    type: 'overlap',
    invert: true,
    loops: 2,
    mask: [false, true],
  });
  expect(samplesOf(mixed)).toEqual([
    [1, 1, 1, 0, 0, 0],
    [2, 2, -2, -8, -4, -8],
  ]);
});

test('inserted loops are only faded at both ends together, and stereo is averaged for a mono file', async () => {
  const inserted = await mixPaste(createState([9, 9]), 1, createState([1, 1], [3, 3]), {
    type: 'insert',
    loops: 3,
    fadeFrames: 99,
  });
  expect(samplesOf(inserted)[0]).toEqual([
    9,
    ...[1, 3, 5, 5, 3, 1].map((gain) => Math.fround((gain / 6) * 2)),
    9,
  ]);
});

test('long loops are inserted without copying samples, and rejected if they need too much memory', async () => {
  const minute = createState([]);
  const clip = { ...minute, channels: [SampleChannel.silence(60 * 48000)] };
  const inserted = await mixPaste(constant(10, 1), 5, clip, { type: 'insert', loops: 1000 });
  expect(inserted.channels[0].length).toBe(2.88e9 + 10);
  await expect(mixPaste(constant(10, 1), 5, clip, { type: 'overlap', loops: 1000 })).rejects.toThrow(
    '10.73 GB',
  );
});
