import { expect, test } from 'vitest';
import { cdp } from 'vitest/browser';
import { createMatchLoudnessPanel } from '../analysis/loudness/panel';
import { createMarker } from '../core/documents/markers';
import { createMetadataPanel } from '../files/metadata/panel';
import { createChannel, createEditorApp, openAudio } from '../waveform/commands/test-app';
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
  await expectFreed(await openAndClose());
});

test('hidden panels don’t keep a closed file in memory', async () => {
  const app = createEditorApp();
  const panels = [createMatchLoudnessPanel, createMetadataPanel].map((create) => create(app));
  const openAndClose = async () => {
    const file = openAudio(app, [createChannel(48_000, () => 0)]);
    for (const { el, show } of panels) {
      document.body.append(el);
      show!();
    }
    for (const { hide } of panels) hide!();
    await app.closeDocument(file);
    return new WeakRef(file);
  };
  await expectFreed(await openAndClose());
  for (const { el } of panels) el.remove();
});

async function expectFreed(closed: WeakRef<object>): Promise<void> {
  const isInMemory = async () => {
    await cdp().send('HeapProfiler.collectGarbage');
    return closed.deref() !== undefined;
  };
  await expect.poll(isInMemory).toBe(false);
}
