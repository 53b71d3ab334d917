import { expect, test } from 'vitest';
import { envelopeValueAt } from '../graph/levels';
import { activeCrossfades } from './overlaps';
import { places, sessionWith } from './test-session';
import { loopClips, slipClip, splitClip, splitClipsAt, trimClip } from './trim';

const ramp = [
  { t: 0, v: -20 },
  { t: 100, v: 0 },
];

test('splits the envelopes and the fades of a clip', () => {
  const session = sessionWith({
    take: {
      span: [10, 110],
      offset: 5,
      volumeEnv: ramp,
      fadeIn: { length: 50, curve: 2 },
      fadeOut: { length: 90, curve: 0.5, xf: true },
    },
  });
  const [clip] = session.clips;
  const [left, right] = splitClip(clip, 30)!;
  expect(left).toMatchObject({ id: 'take', start: 10, offset: 5, length: 20 });
  expect(right).toMatchObject({ start: 30, offset: 25, length: 80 });
  expect([left.fadeIn, left.fadeOut]).toMatchObject([
    { length: 20, curve: 2, cut: [0, 30] },
    { length: 10, curve: 0.5, xf: true, cut: [80, 0] },
  ]);
  expect([right.fadeIn, right.fadeOut]).toMatchObject([
    { length: 30, curve: 2, cut: [20, 0] },
    { length: 80, curve: 0.5, xf: true, cut: [0, 10] },
  ]);
  for (const frame of [10, 20, 30, 70, 110]) {
    const piece = frame <= 30 ? left : right;
    expect(envelopeValueAt(piece.volumeEnv, 'volume', frame - piece.start)).toBeCloseTo(
      envelopeValueAt(ramp, 'volume', frame - 10),
      9,
    );
  }
  expect(places(session, splitClipsAt(session, null, 30))).toEqual(['take 10-30 one', 'new 30-110 one']);
});

test('keeps crossfades, and uncovers no other clip, when a clip is split', () => {
  const session = sessionWith({
    old: { span: [0, 100] },
    take: { span: [0, 120], z: 1 },
    next: { span: [110, 200] },
  });
  const split = splitClipsAt(session, ['take'], 50);
  const [, , right] = split.clips;
  const crossfade = { trackId: 'one', out: right.id, in: 'next', start: 110, end: 120 };
  expect(activeCrossfades(split)).toEqual([crossfade]);
  expect(activeCrossfades(splitClipsAt(session, ['old'], 50))).toEqual([{ ...crossfade, out: 'take' }]);
});

test.each([
  ['stops at the start of the source', 'in', 0, { offset: 200 }, { start: 800, length: 300, offset: 0 }],
  [
    'repeats the source of a loop',
    'in',
    0,
    { offset: 200, loop: true },
    { start: 0, length: 1100, offset: 0 },
  ],
  [
    'wraps the offset of a loop',
    'in',
    750,
    { offset: 200, loop: true },
    { start: 750, length: 350, offset: 350 },
  ],
  ['leaves one frame', 'in', 5000, {}, { start: 1099, length: 1, offset: 99 }],
  ['stops at the end of the source', 'out', 5000, { offset: 200 }, { start: 1000, length: 200, offset: 200 }],
  ['leaves one frame of a loop', 'out', 500, { loop: true }, { start: 1000, length: 1, offset: 0 }],
  ['lengthens a loop', 'out', 5000, { loop: true }, { start: 1000, length: 4000, offset: 0 }],
] as const)('trimming an edge %s', (_, edge, frame, clip, expected) => {
  const session = sessionWith({ clip: { span: [1000, 1100], ...clip } });
  expect(trimClip(session, 'clip', edge, frame, 400).clips[0]).toMatchObject(expected);
});

test('keeps the offset of a piece of a loop within its source, even if its looping is switched off', () => {
  const session = sessionWith({ beat: { span: [0, 1000], offset: 50, loop: true } });
  const split = splitClipsAt(session, null, 700, () => 400);
  expect(split.clips.map(({ offset }) => offset)).toEqual([50, 350]);
  const older = splitClipsAt(session, null, 700);
  const ended = loopClips(older, [older.clips[1].id], false, () => 400);
  expect(ended.clips.map(({ loop, offset }) => [loop, offset])).toEqual([[true, 50], [false, 350]]); // biome-ignore format: a line
});

test('trims and slips a clip whose source is missing', () => {
  const session = sessionWith({ clip: { span: [1000, 1100], offset: 50 } });
  expect(trimClip(session, 'clip', 'out', 1090, 0).clips[0].length).toBe(90);
  expect(slipClip(session, 'clip', 10, 0).clips[0].offset).toBe(40);
});

test('keeps the envelope in place when an edge is trimmed', () => {
  const session = sessionWith({ clip: { span: [1000, 1100], offset: 100, volumeEnv: ramp } });
  const cropped = trimClip(session, 'clip', 'in', 1050);
  expect(cropped.clips[0].volumeEnv).toMatchObject([
    { t: 0, v: envelopeValueAt(ramp, 'volume', 50) },
    { t: 50, v: 0 },
  ]);
  expect(trimClip(session, 'clip', 'in', 960).clips[0].volumeEnv.map(({ t }) => t)).toEqual([40, 140]);
});

test.each([
  [false, 30, 70],
  [false, 150, 0],
  [false, -900, 300],
  [true, 150, 350],
  [true, -350, 50],
])('limits slipping to the source, or wraps it (loop: %s, by %i frames)', (loop, frames, offset) => {
  const session = sessionWith({ clip: { span: [0, 100], offset: 100, loop } });
  expect(slipClip(session, 'clip', frames, 400).clips[0].offset).toBe(offset);
});
