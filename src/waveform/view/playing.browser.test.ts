import { expect, test, vi } from 'vitest';
import { createChannel } from '../commands/test-app';
import { createEditorOnPage, nextFrames, showAudio } from './test-view';

test('the playhead moves without drawing, and the view turns the page when it gets to the edge', async () => {
  const app = await createEditorOnPage();
  const { doc, view } = await showAudio(app, [createChannel(480_000, () => 0)]);
  app.prefs.set('scrollAfterReturn', false);
  doc.setView(0, 48_000);
  await nextFrames(2);
  const drawnPages: number[] = [];
  view.layers.push({
    draw: ({ wave, overlay, ruler }) => (wave || overlay || ruler) && drawnPages.push(doc.view.start),
  });
  await app.play();
  await expect.poll(() => app.playhead).toBeGreaterThan(10_000);
  const place = () => view.playheadEl.getBoundingClientRect().x;
  await expect.poll(place).not.toBe(place());
  await expect.poll(() => drawnPages.length).toBeGreaterThan(0);
  app.stop();
  expect(doc.view.start).toBeGreaterThanOrEqual(45_600);
  expect(doc.view.end - doc.view.start).toBeCloseTo(48_000);
  // Each page once, and the first one was there before. A slow machine may see several.
  expect(drawnPages).toEqual([...new Set(drawnPages)]);
  expect(drawnPages).not.toContain(0);
});

test('playback stays with the audio that it has come to when a part before it goes and comes back', async () => {
  const app = await createEditorOnPage();
  const { doc } = await showAudio(app, [createChannel(960_000, (frame) => frame / 960_000)]);
  await app.play({ from: 800_000 });
  await expect.poll(() => app.playhead).toBeGreaterThan(810_000);
  doc.setSelection(0, 192_000);
  const passed = app.playhead;
  await app.commands.run('edit.delete');
  await nextFrames(1);
  expect(app.playhead - passed).toBeGreaterThanOrEqual(-192_000);
  expect(app.playhead - passed).toBeLessThan(-144_000);
  // Back beyond where the shorter file ended: with the old end, playback would stop there.
  const end = vi.spyOn(app.engine, 'setEnd');
  const seek = vi.spyOn(app.engine, 'seek');
  await app.commands.run('edit.undo');
  await expect.poll(() => app.playhead).toBeGreaterThan(passed + 10_000);
  expect(end).toHaveBeenCalledExactlyOnceWith(960_000);
  expect(end).toHaveBeenCalledBefore(seek);
});

test('what is heard can be cut out or kept alone, and playback goes on', async () => {
  const app = await createEditorOnPage();
  const { doc } = await showAudio(app, [createChannel(960_000, (frame) => frame / 960_000)]);
  app.prefs.set('stopAtSelectionEnd', false);
  doc.setSelection(480_000, 720_000);
  await app.play({ from: 600_000 });
  await expect.poll(() => app.playhead).toBeGreaterThan(610_000);
  await app.commands.run('edit.crop');
  await expect.poll(() => app.playhead).toBeGreaterThan(130_000);
  expect(app.playhead).toBeLessThan(240_000);
  doc.setSelection(96_000, 230_000);
  await app.commands.run('edit.delete');
  await expect.poll(() => app.playhead).toBeGreaterThan(97_000);
  expect(app.playhead).toBeLessThanOrEqual(106_000);
});
