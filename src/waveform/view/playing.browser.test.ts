import { expect, test, vi } from 'vitest';
import { createChannel } from '../commands/test-app';
import { createEditorOnPage, nextFrames, showAudio } from './test-view';

test('the playhead moves without redrawing, and the view scrolls by a page when it reaches the edge', async () => {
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
  // Each page is drawn once, except the first one, which was drawn before. On a slow machine there may be several.
  expect(drawnPages).toEqual([...new Set(drawnPages)]);
  expect(drawnPages).not.toContain(0);
});

test('playback continues at the same audio when a part before it is deleted and restored', async () => {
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
  // Undo has to move the end of playback before it seeks: the new position is after the end of the shorter file.
  const end = vi.spyOn(app.engine, 'setEnd');
  const seek = vi.spyOn(app.engine, 'seek');
  await app.commands.run('edit.undo');
  await expect.poll(() => app.playhead).toBeGreaterThan(passed + 10_000);
  expect(end).toHaveBeenCalledExactlyOnceWith(960_000);
  expect(end).toHaveBeenCalledBefore(seek);
});

test('playback continues when the range around the playhead is cropped or deleted', async () => {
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
