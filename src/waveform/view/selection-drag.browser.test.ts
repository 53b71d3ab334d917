import { beforeEach, expect, test } from 'vitest';
import type { App } from '../../core/app';
import { openMenuOnLongPress } from '../../core/shell/long-press-menu';
import { createChannel } from '../commands/test-app';
import { createEditorOnPage, drag, nextFrames, press, showAudio, touch } from './test-view';
import type { WaveformView } from './waveform-view';

/** 100 frames a pixel. */
const channel = createChannel(100_000, (i) => Math.sin(i / 9));

let app: App;
beforeEach(async () => {
  app = await createEditorOnPage();
});

test('a drag selects a range, and dragging an edge moves it', async () => {
  const { doc, view } = await showAudio(app, [channel]);
  await drag(view.surface, [200, 100], [300, 100], [400, 120]);
  expect(doc.selection).toMatchObject({ start: 20_000, end: 40_000 });
  expect(doc.cursor).toBe(20_000);
  await drag(view.surface, [205, 100], [100, 100]);
  expect(doc.selection).toMatchObject({ start: 10_000, end: 40_000 });
  await drag(view.surface, [94, 100], [80, 100]);
  expect(doc.selection).toMatchObject({ start: 8000, end: 9400 });
  await drag(view.surface, [500, 100], { shift: true });
  expect(doc.selection).toMatchObject({ start: 8000, end: 50_000 });
});

test('a short drag selects what it covers, though both of its ends snap to the same place', async () => {
  const { doc, view } = await showAudio(app, [channel]);
  app.prefs.set('snapping', true);
  await drag(view.surface, [3, 100], [7, 100]);
  expect(doc.selection).toMatchObject({ start: 300, end: 700 });
  // An edge that is dragged onto the other one leaves no invisible range. One pixel is 90 frames here.
  doc.setView(0, 90_000);
  doc.setSelection(48_000, 72_000);
  await drag(view.surface, [800, 100], [533, 100]);
  expect(doc.hasSelection).toBe(false);
});

test('a click near an edge of the selection moves the playhead onto it, and a slow drag by a pixel the edge', async () => {
  const { doc, view } = await showAudio(app, [channel]);
  doc.setSelection(20_000, 40_000);
  // On scaled displays, a pixel of the screen is a fraction of one of the page.
  for (const [to, start] of [
    [204, 20_100],
    [202.5, 20_050],
  ]) {
    await nudge(view, 203, to);
    expect(doc.selection).toMatchObject({ start, end: 40_000 });
  }
  app.prefs.set('snapping', true);
  doc.setSelection(24_000, 40_000);
  await nudge(view, 240, 241);
  expect(doc.selection).toMatchObject({ start: 24_100, end: 40_000 });
  app.prefs.set('snapping', false);
  // The mouse often slips during a click.
  await drag(view.surface, [404, 100], [405, 100], { time: Date.now() / 1000 });
  expect(doc.selection).toMatchObject({ start: 40_000, end: 40_000 });
  expect(doc.cursor).toBe(40_000);
});

test('a click moves the playhead, a double click selects the visible range, a triple click the whole file', async () => {
  const { doc, view } = await showAudio(app, [channel, channel]);
  const time = Date.now() / 1000;
  doc.setChannelEnabled(0, false);
  await drag(view.surface, [300, 100], [302, 100], { time });
  expect(doc.selection).toEqual({ start: 30_000, end: 30_000, channels: [true, true] });
  expect(doc.cursor).toBe(30_000);
  doc.setView(50_000, 60_000);
  await drag(view.surface, [302, 100], { time: time + 0.3 });
  expect(doc.selection).toMatchObject({ start: 50_000, end: 60_000 });
  await drag(view.surface, [302, 100], { time: time + 0.6 });
  expect(doc.selection).toMatchObject({ start: 0, end: 100_000 });
  await drag(view.surface, [302, 100], { time: time + 1.1 });
  expect(doc.hasSelection).toBe(false);
});

test('a drag right after a click selects its own range, not the visible one', async () => {
  const { doc, view } = await showAudio(app, [channel]);
  const time = Date.now() / 1000;
  await drag(view.surface, [300, 100], { time });
  await drag(view.surface, [300, 100], [350, 100], [400, 100], { time: time + 0.2 });
  expect(doc.selection).toMatchObject({ start: 30_000, end: 40_000 });
});

test.each([
  [10, [true, false]],
  [40, [true, true]],
  [130, [true, true]],
  [190, [false, true]],
])('a selection that starts at height %d selects the channels %j', async (y, channels) => {
  const { doc, view } = await showAudio(app, [channel, channel]);
  await drag(view.surface, [200, y], [400, 100]);
  expect(doc.selection).toEqual({ start: 20_000, end: 40_000, channels });
});

test('dragging beyond the side of the lanes scrolls them', async () => {
  const { doc, view } = await showAudio(app, [channel]);
  doc.setView(0, 50_000);
  await drag(view.surface, [500, 100], [1010, 100], [1011, 100], [900, 100]);
  expect(doc.view.start).toBe(2000);
  expect(doc.selection).toMatchObject({ start: 25_000, end: 47_000 });
});

test('selecting redraws the overlay, and the waveform only if the channels change', async () => {
  const { doc, view } = await showAudio(app, [channel, channel]);
  const drawn: object[] = [];
  view.layers.push({ draw: (dirty) => drawn.push({ ...dirty }) });
  doc.setSelection(100, 2000);
  await nextFrames();
  expect(drawn).toEqual([{ wave: false, overlay: true, ruler: true, overview: true, amp: false }]);
  doc.setChannelEnabled(0, false);
  await nextFrames();
  expect(drawn[1]).toMatchObject({ wave: true });
  doc.setCursor(500);
  await nextFrames(2);
  expect(drawn).toHaveLength(2);
});

test('a second finger cancels the selection of the first, and pinching zooms', async () => {
  const { doc, view } = await showAudio(app, [channel]);
  doc.setSelection(1000, 2000);
  await touch(view.surface, 'touchStart', [300, 100]);
  await touch(view.surface, 'touchMove', [400, 100]);
  expect(doc.selection).toMatchObject({ start: 30_000, end: 40_000 });
  await touch(view.surface, 'touchStart', [400, 100], [600, 100]);
  expect(doc.selection).toMatchObject({ start: 1000, end: 2000 });
  await touch(view.surface, 'touchMove', [300, 100], [700, 100]);
  await touch(view.surface, 'touchEnd');
  expect(doc.view.start).toBeCloseTo(25_000);
  expect(doc.view.end).toBeCloseTo(75_000);
  expect(doc.selection).toMatchObject({ start: 1000, end: 2000 });
});

test('an edge has a larger touch target, and a tap does not move it', async () => {
  const { doc, view } = await showAudio(app, [channel]);
  doc.setSelection(20_000, 40_000);
  await touch(view.surface, 'touchStart', [413, 100]);
  expect(doc.selection).toMatchObject({ start: 20_000, end: 40_000 });
  await touch(view.surface, 'touchMove', [500, 100]);
  await touch(view.surface, 'touchEnd');
  expect(doc.selection).toMatchObject({ start: 20_000, end: 50_000 });
});

test('a long press opens one menu, and the next tap is a click again', async () => {
  openMenuOnLongPress();
  const { doc, view } = await showAudio(app, [channel]);
  doc.setSelection(1000, 2000);
  // Near the edge of the window, the menu opens under the finger. Lifting it must not choose an item.
  await touch(view.surface, 'touchStart', [980, 100]);
  await expect.poll(() => document.querySelectorAll('.menu').length).toBe(1);
  await touch(view.surface, 'touchEnd');
  expect(document.querySelectorAll('.menu')).toHaveLength(1);
  expect(doc.selection).toMatchObject({ start: 1000, end: 2000 });
  document.querySelector('.menu')!.remove();
  const pin = view.el.querySelector('.hud-pin')!;
  await touch(pin, 'touchStart', [10, 10]);
  await touch(pin, 'touchEnd');
  await expect.poll(() => pin.ariaPressed).toBe('true');
});

test('the right button opens the menu or, depending on the setting, extends the selection', async () => {
  const { doc, view } = await showAudio(app, [channel]);
  doc.setSelection(10_000, 20_000);
  await drag(view.surface, [500, 100], { button: 'right' });
  expect(document.querySelector('.menu')?.ariaLabel).toBe('Waveform context menu');
  await drag(view.surface, [900, 190]);
  app.prefs.set('rightClick', 'extend');
  doc.setSelection(10_000, 20_000);
  await drag(view.surface, [500, 100], { button: 'right' });
  expect(doc.selection).toMatchObject({ start: 10_000, end: 50_000 });
  expect(document.querySelector('.menu')).toBeNull();
});

test('a cancelled drag restores the selection', async () => {
  const { doc, view } = await showAudio(app, [channel]);
  doc.setSelection(1000, 2000);
  const release = await press(view.surface, [300, 100], [600, 100]);
  expect(doc.hasSelection && doc.selection.end).toBe(60_000);
  view.surface.dispatchEvent(new PointerEvent('pointercancel', { pointerId: 1 }));
  expect(doc.selection).toMatchObject({ start: 1000, end: 2000 });
  await release();
});

/** Holds the mouse button for longer than a click, and moves the pointer meanwhile. */
async function nudge({ surface }: WaveformView, from: number, to: number): Promise<void> {
  const release = await press(surface, [from, 100], [to, 100]);
  await new Promise((resolve) => setTimeout(resolve, 450));
  await release();
}
