import { expect, test } from 'vitest';
import { joinPieces, type TimedDecodedPiece } from './join-pieces';

const sampleRate = 100;

interface Sound extends Partial<Omit<TimedDecodedPiece, 'decoded'>> {
  /** The value of all samples. Absent: can't be decoded. */
  readonly value?: number;
  readonly frames?: number;
  readonly position?: number;
}

function piece({ value, frames = 100, position, ...place }: Sound): TimedDecodedPiece {
  const samples = new Float32Array(frames).fill(value ?? 0);
  const peaks = { fine: new Float32Array([0, 1]), coarse: new Float32Array([0, 1]) };
  const segments = value === undefined ? [] : [{ frames, blocks: [{ samples, peaks }] }];
  const decoded = { sampleRate: segments.length && sampleRate, segments, position, damaged: false };
  return { gap: 0, followsDamage: false, duration: frames / sampleRate, ...place, decoded };
}

/** Run-length encodes the samples of the joined audio. */
function describe(pieces: Sound[], facts: Partial<Parameters<typeof joinPieces>[1]> = {}) {
  const all = pieces.map(piece);
  const { channels, flaw } = joinPieces(all, { start: 0, length: {}, isTruncated: false, ...facts });
  const runs: [value: number, frames: number][] = [];
  for (const value of channels[0]?.toArray() ?? []) {
    if (runs.at(-1)?.[0] === value) runs.at(-1)![1]++;
    else runs.push([value, 1]);
  }
  return [runs, flaw];
}

const [one, two, lost] = [{ value: 1 }, { value: 2 }, {}];

test.each<[string, ReturnType<typeof describe>, unknown[], string?]>([
  [
    'follow each other',
    describe([one, two]),
    [
      [1, 100],
      [2, 100],
    ],
  ],
  [
    'begin before the sound does',
    describe([one, two], { start: -0.3 }),
    [
      [1, 70],
      [2, 100],
    ],
  ],
  [
    'begin late',
    describe([one], { start: 0.2 }),
    [
      [0, 20],
      [1, 100],
    ],
  ],
  [
    'have a gap',
    describe([one, { ...two, gap: 0.5 }]),
    [
      [1, 100],
      [0, 50],
      [2, 100],
    ],
  ],
  [
    'are lost in the middle',
    describe([one, lost, two]),
    [
      [1, 100],
      [0, 100],
      [2, 100],
    ],
    'damaged',
  ],
  [
    'are lost at the end',
    describe([one, lost, lost]),
    [
      [1, 100],
      [0, 200],
    ],
    'damaged',
  ],
  [
    'are more than the file states',
    describe([one, two], { length: { end: 1.5 } }),
    [
      [1, 100],
      [2, 50],
    ],
  ],
  ['are fewer than it states', describe([one], { length: { total: 3 } }), [[1, 100]], 'incomplete'],
  [
    'tell their places in a stream that began earlier',
    describe(
      [
        { ...one, position: 700 },
        { ...two, position: 850 },
      ],
      { start: -7 },
    ),
    [
      [1, 100],
      [0, 50],
      [2, 100],
    ],
    'damaged',
  ],
  ['cannot be decoded', describe([lost, lost]), [], 'damaged'],
  ['are not there', describe([]), []],
])('pieces that %s', (_, [runs, flaw], expected, expectedFlaw) => {
  expect(runs).toEqual(expected);
  expect(flaw).toBe(expectedFlaw);
});
