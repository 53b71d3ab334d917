import { expect, test } from 'vitest';
import { SampleChannel } from '../audio/samples';
import { clipRmsLevel, clipSourceSamples } from './clip-sound';
import { SessionDocument } from './document';
import { createClip } from './records';

test('measures and reads a loop whose offset is beyond the end of its source', async () => {
  const session = new SessionDocument();
  const channels = [
    SampleChannel.fromSamples(Float32Array.from({ length: 800 }, (_, i) => (i < 400 ? 0 : 0.5))),
  ];
  const sourceId = session.addSource({ name: 'Beat', channels });
  const clip = createClip({ trackId: 't', sourceId, offset: 1500, length: 2000, loop: true, gain: -1 });
  expect(await clipRmsLevel(session, clip)).toBeCloseTo(-6.02 - 3.01 - 1, 2);
  const [samples] = clipSourceSamples(session, clip)!;
  expect([samples.length, samples[99], samples[100], samples[500]]).toEqual([2000, 0.5, 0, 0.5]);
  expect(await clipRmsLevel(session, { ...clip, sourceId: 'gone' })).toBe(Number.NEGATIVE_INFINITY);
});
