import { expect, test } from 'vitest';
import { pinkNoise } from '../../../dsp/effects/test-effect';
import { makeDsp } from '../../../tests/built-dsp';
import { repairClicks } from './repair-clicks';

test('what bends the wave no more sharply than all around it stays, however far it stands out', () => {
  const dsp = makeDsp();
  const hiss = pinkNoise(48_000);
  const places = Array.from({ length: 90 }, (_, i) => 1000 + 500 * i);
  const clicks = places.map((start) => ({ start, end: start + 12, level: 10, channels: [0] }));
  const repair = (samples: Float32Array) => {
    const buffer = dsp.copyIn(samples);
    repairClicks(dsp, buffer, { channelCount: 1, clicks, oversample: 0.5 });
    return buffer.view();
  };
  expect(repair(hiss)).toEqual(hiss);
  const clicked = hiss.slice();
  for (const place of places) clicked[place + 6] = 0.9;
  const repaired = repair(clicked);
  expect(places.filter((place) => repaired[place + 6] === clicked[place + 6])).toEqual([]);
});
