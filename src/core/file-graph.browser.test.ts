import { expect, test } from 'vitest';
import { renderGraph } from '../engine/offline';
import { AudioDocument } from '../waveform/audio-document';
import { SampleChannel } from '../waveform/samples';
import type { App } from './app';
import { buildFileGraph } from './file-graph';

test.each([
  ['mono', [0.5], [0.5, 0.5]],
  ['stereo', [0.5, 0.25], [0.5, 0.25]],
  [
    '5.1 but its low effects',
    [0.1, 0.2, 0.3, 9, 0.4, 0.5],
    [0.1 + 0.7 * Math.SQRT1_2, 0.2 + 0.8 * Math.SQRT1_2],
  ],
])('all of %s is heard on two speakers', async (_, levels, [left, right]) => {
  const channels = levels.map((level) => SampleChannel.fromSamples(new Float32Array(10).fill(level)));
  const file = new AudioDocument({ name: 'Mix', sampleRate: 48000, channels });
  const { graph, sources } = buildFileGraph({ previewFx: null } as App, file);
  const heard = await renderGraph(graph, sources, { end: 10 });
  expect(heard[0][5]).toBeCloseTo(left, 6);
  expect(heard[1][5]).toBeCloseTo(right, 6);
});
