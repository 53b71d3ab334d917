import { expect, test } from 'vitest';
import { builtModule } from '../../../tests/built-dsp';
import type { ChainEntry } from '../mix/chain';
import type { MixGraph } from '../mix/graph';
import { packGraph } from '../mix/packed-graph';
import { makeClip, makeTrack } from '../mix/test-graph';
import { RenderJob } from './render-job';

const flanger: ChainEntry = {
  key: 'flanger',
  kind: 71,
  params: [1, 5, 90, 50, 0.3, 0, 0, 1, 50, 0],
  enabled: true,
};
/** DeNoise with an amount of 0, which only delays its input. */
const neutral: ChainEntry = { key: 'denoise', kind: 132, params: [0, 0, 0, 0], enabled: true };
const echo: ChainEntry = { key: 'echo', kind: 60, params: [50, 50, 0, 50, 50, 0], enabled: true, tail: 9600 };

/** Renders a second of a sawtooth wave. */
async function render(graph: MixGraph): Promise<Float32Array> {
  const chunk = () => [Float32Array.from({ length: 32768 }, (_, i) => (i % 256) / 512)];
  const page = {
    signal: new AbortController().signal,
    tell: () => {},
    ask: async (part: { type: string; chunks?: unknown[] }) => part.chunks?.map(chunk),
  };
  const request = { graph: packGraph(graph), start: 0, end: 48000, inBlocks: false, module: builtModule };
  const [left] = await new RenderJob(request, page).run();
  return left;
}

test.each(['clip', 'track'])('a pre-roll does not change the other effects of a %s', async (place) => {
  const mix = (preRoll: number) => {
    const fx = [flanger, { ...neutral, preRoll }, echo];
    const clip = makeClip({ length: 40_000, ...(place === 'clip' && { fx, fxTail: 9600 }) });
    return render({ rate: 48000, tracks: [makeTrack({ clips: [clip], fx: place === 'track' ? fx : [] })] });
  };
  const [expected, output] = [await mix(0), await mix(96_000)];
  expect(Math.max(...expected.subarray(0, 1000))).toBeGreaterThan(0.1);
  expect(Math.max(...output.map((sample, i) => Math.abs(sample - expected[i])))).toBeLessThan(1e-5);
});
