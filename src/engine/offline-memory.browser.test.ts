import { expect, test } from 'vitest';
import { cdp } from 'vitest/browser';
import { makeChannel, makeClip, makeTrack } from './mix/test-graph';
import { renderGraph } from './offline';

// In a file of its own: only the first rendering of a page could keep its sources.
test('the render threads don’t keep audio in memory', async () => {
  const render = async () => {
    const channel = makeChannel(1000, () => 0.5);
    const graph = { rate: 48000, tracks: [makeTrack({ clips: [makeClip({ length: 1000 })] })] };
    await renderGraph(graph, new Map([['a', [channel]]]), { end: 1000 });
    return new WeakRef(channel);
  };
  const rendered = await render();
  const isInMemory = async () => {
    await cdp().send('HeapProfiler.collectGarbage');
    return rendered.deref() !== undefined;
  };
  await expect.poll(isInMemory).toBe(false);
});
