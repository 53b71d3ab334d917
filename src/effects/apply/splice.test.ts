import { expect, test } from 'vitest';
import { SampleChannel } from '../../audio/samples';
import type { AudioState } from '../../audio/state';
import { createMarker } from '../../core/documents/markers';
import { addEffectMarkers, spliceRendered } from './splice';

const channel = (...samples: number[]) => SampleChannel.fromSamples(Float32Array.from(samples));
const marker = createMarker({ start: 4, name: 'Marker 01' });
const state: AudioState = {
  sampleRate: 48000,
  channels: [channel(1, 1, 1, 1, 1, 1), channel(2, 2, 2, 2, 2, 2)],
  markers: [marker],
  meta: {},
};
const samplesOf = ({ channels }: AudioState) => channels.map((each) => [...each.toArray()]);

test.each<[string, SampleChannel[], boolean[] | null, number, number[][]]>([
  [
    'mixes a tail into the following audio, up to the end of the file',
    [channel(5, 5, 3, 2, 1)],
    null,
    3,
    [
      [1, 1, 1, 5, 5, 4],
      [2, 2, 2, 5, 5, 5],
    ],
  ],
  [
    'replaces all channels with shorter audio',
    [channel(5), channel(6)],
    null,
    0,
    [
      [1, 1, 1, 5, 1],
      [2, 2, 2, 6, 2],
    ],
  ],
  [
    'pads shorter audio with silence if a channel is off',
    [SampleChannel.empty(), channel(6)],
    [false, true],
    0,
    [
      [1, 1, 1, 1, 1, 1],
      [2, 2, 2, 6, 0, 2],
    ],
  ],
  [
    'truncates longer audio if a channel is off',
    [channel(7, 8, 9), SampleChannel.empty()],
    [true, false],
    0,
    [
      [1, 1, 1, 7, 8, 1],
      [2, 2, 2, 2, 2, 2],
    ],
  ],
])('%s', (_, rendered, mask, tail, expected) => {
  expect(samplesOf(spliceRendered(state, 3, 5, rendered, mask, { tail }))).toEqual(expected);
});

test('keeps channels that were not processed', () => {
  const six = { ...state, channels: [...state.channels, channel(3, 3, 3, 3, 3, 3)] };
  const spliced = spliceRendered(six, 0, 6, state.channels.toReversed());
  expect(samplesOf(spliced).map(([first]) => first)).toEqual([2, 1, 3]);
});

test.each<[string, [start: number, end: number], number, [number, number][], number[]]>([
  ['behind the range move with their audio', [0, 2], 4, [], [4, 6, 2]],
  ['in stretched audio keep their relative position', [0, 6], 12, [], [4, 8, 4]],
  [
    'stay with kept audio',
    [0, 6],
    3,
    [
      [0, 1],
      [4, 6],
    ],
    [1, 1, 1],
  ],
])('markers %s', (_, [start, end], length, kept, [first, second, duration]) => {
  const audio = channel(...Array(length).fill(5));
  const markers = [
    createMarker({ start: 2 }),
    createMarker({ start: 4 }),
    createMarker({ start: 3, duration: 2 }),
  ];
  const moved = spliceRendered({ ...state, markers }, start, end, [audio, audio], null, { kept }).markers;
  expect([moved[0].start, moved[1].start, moved[2].duration]).toEqual([first, second, duration]);
});

test('gives each nameless marker the next free name', () => {
  const marked = addEffectMarkers(state, 2, [{ start: 1 }, {}]);
  expect(marked.markers.map(({ name, start }) => [name, start])).toEqual([
    ['Marker 03', 2],
    ['Marker 02', 3],
    ['Marker 01', 4],
  ]);
});

test('fades out only the end of a truncated tail', () => {
  const silent = { ...state, channels: [SampleChannel.silence(10_000)] };
  const ringing = channel(...new Array<number>(9000).fill(1));
  const [sound] = samplesOf(spliceRendered(silent, 0, 1000, [ringing], null, { tail: 8000 }));
  expect(sound[8700]).toBe(1);
  expect(sound[8999]).toBeLessThan(0.01);
  expect(sound[9000]).toBe(0);
});
