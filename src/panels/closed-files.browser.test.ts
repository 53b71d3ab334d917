import { expect, test } from 'vitest';
import { cdp } from 'vitest/browser';
import { createMarker } from '../core/documents/markers';
import { createChannel, openAudio } from '../waveform/commands/test-app';
import { createAppWithPanels, nextFrame } from './test-panels';

test('no panel keeps a closed file in memory', async () => {
  const app = await createAppWithPanels('files', 'history', 'markers', 'playlist', 'properties', 'selection');
  const openAndClose = async () => {
    const markers = [createMarker({ start: 0 })];
    const file = openAudio(app, [createChannel(48_000, () => 0)], { markers });
    await nextFrame();
    await app.closeDocument(file);
    return new WeakRef(file);
  };
  const closed = await openAndClose();
  const isInMemory = async () => {
    await cdp().send('HeapProfiler.collectGarbage');
    return closed.deref() !== undefined;
  };
  await expect.poll(isInMemory).toBe(false);
});
