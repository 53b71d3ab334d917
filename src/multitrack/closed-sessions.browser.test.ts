import { expect, test } from 'vitest';
import { cdp } from 'vitest/browser';
import { createPropertiesPanel } from '../panels/properties-panel';
import { nextFrames } from '../waveform/view/test-view';
import { createMixerPanel } from './mixer/mixer-panel';
import { createTrackPannerPanel } from './panner/track-panner-panel';
import { showSession } from './test-session';

test('hidden panels don’t keep a closed session in memory', async () => {
  const openAndClose = async () => {
    const { app, session } = await showSession({});
    const panels = [createMixerPanel, createPropertiesPanel, createTrackPannerPanel].map((create) =>
      create(app),
    );
    for (const { el, show } of panels) {
      document.body.append(el);
      show!();
    }
    session.selectClips([session.state.clips[0].id]);
    await nextFrames(2);
    for (const { hide } of panels) hide!();
    await app.closeDocument(session);
    return { app, panels, closed: new WeakRef(session) };
  };
  const { closed, panels } = await openAndClose();
  const isInMemory = async () => {
    await cdp().send('HeapProfiler.collectGarbage');
    return closed.deref() !== undefined;
  };
  await expect.poll(isInMemory).toBe(false);
  for (const { el } of panels) el.remove();
});
