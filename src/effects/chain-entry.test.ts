import { expect, test } from 'vitest';
import { SampleChannel } from '../audio/samples';
import { makeChainEntry } from './chain-entry';
import { routeChannelMask, routeInputs, routeOutputs, routeText } from './channel-route';
import { defineEffect } from './definition';
import { contentHash, packCurvePoints } from './kernel-data';
import { boolParam, decibelParam, type EffectValues } from './params';

const effect = defineEffect({
  id: 'test',
  name: 'Test',
  group: 'Special',
  about: '',
  kind: 7,
  params: [
    boolParam('hidden', 'Hidden', true, { hidden: true }),
    { id: 'name', label: 'Name', type: 'text', default: 'hall' },
    { id: 'curve', label: 'Curve', type: 'curve', default: [{ f: 100, g: 3 }] },
    decibelParam('gain', 'Gain', -24, 24, 6),
  ],
  data: ({ curve }, { rate }) => [
    { slot: 0, id: contentHash([curve, rate]), values: packCurvePoints(curve) },
  ],
});

test('sends curves and texts as data, with zeros in place of their parameters', () => {
  const entry = makeChainEntry<EffectValues>(
    effect,
    { gain: null },
    { rate: 44100, route: { in: [0, 1], out: [0, 1] } },
  );
  expect(entry).toEqual({
    key: 'test',
    kind: 7,
    params: [1, 0, 0, 6],
    enabled: true,
    mix: 1,
    data: [{ slot: 0, id: contentHash([[{ f: 100, g: 3 }], 44100]), values: Float32Array.of(100, 3) }],
  });
});

test('identifies data by a content hash', () => {
  expect(contentHash('abc')).toBe('5:1ekhq7f');
  const flat = [
    { f: 20, g: 0 },
    { f: 20000, g: 0 },
  ];
  expect(contentHash([false, flat])).toBe('42:dexrkw');
});

test('routes channels to an effect and back', () => {
  const [left, right, center, output] = [1, 2, 3, 4].map((level) =>
    SampleChannel.fromSamples(Float32Array.of(level)),
  );
  const route = { in: [1, -1] as [number, number], out: [-1, 0] as [number, number] };
  const inputs = routeInputs([left, right, center], route);
  expect(inputs.map((channel) => channel.toArray()[0])).toEqual([2, 0, 3]);
  expect(routeOutputs([output], [left, right], route)).toEqual([left, output]);
  expect(routeChannelMask(route, 3, null)).toEqual([false, true, true]);
  expect(routeText(route)).toBe('In: R, - | Out: R');
});
