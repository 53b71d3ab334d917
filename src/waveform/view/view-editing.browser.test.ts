import { beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import type { AudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import { createMarker } from '../../core/documents/markers';
import { preventButtonFocus } from '../../core/shell/button-focus';
import { createChannel, openAudio } from '../commands/test-app';
import { createEditorOnPage, drag, nextFrames, press, showAudio, touch } from './test-view';

/** 100 frames a pixel. */
const half = createChannel(100_000, () => 0.5);

let app: App;
beforeEach(async () => {
  app = await createEditorOnPage();
});

const sampleAt = ({ state }: AudioDocument, frame: number) => state.channels[0].toArray(frame, frame + 1)[0];

test.each([
  { handle: 'in', to: 106, up: 0, label: 'Fade In', silent: 0, full: 9999, middle: 0.25 },
  { handle: 'in', to: 106, up: 50, label: 'Fade In', silent: 0, full: 9999, middle: 0.379 },
  { handle: 'out', to: -94, up: 0, label: 'Fade Out', silent: 99_999, full: 90_000, middle: 0.25 },
])('the fade-$handle handle, dragged up by $up pixels, fades in one undo step', async (fade) => {
  const { doc, view } = await showAudio(app, [half]);
  const handle = view.el.querySelector(`.fade-handle[data-direction=${fade.handle}]`)!;
  await drag(handle, [6, 6], [fade.to, 6 - fade.up]);
  await expect.poll(() => doc.history.entries.map(({ label }) => label)).toEqual(['Open', fade.label]);
  expect([sampleAt(doc, fade.silent), sampleAt(doc, fade.full)]).toEqual([0, 0.5]);
  expect(sampleAt(doc, Math.round((fade.silent + fade.full) / 2))).toBeCloseTo(fade.middle, 3);
});

test('keys create a fade, and Escape cancels it', async () => {
  const { doc, view } = await showAudio(app, [half]);
  const handle = view.el.querySelector<HTMLElement>('.fade-handle[data-direction=out]')!;
  handle.focus();
  await userEvent.keyboard('{ArrowLeft}{Escape}{Enter}');
  expect(doc.history.entries).toHaveLength(1);
  await userEvent.keyboard('{Shift>}{ArrowLeft}{/Shift}{Enter}');
  await expect.poll(() => doc.history.undoLabel).toBe('Fade Out');
  expect([sampleAt(doc, 90_000), sampleAt(doc, 99_999)]).toEqual([0.5, 0]);
});

test('jitter during a click neither fades nor amplifies, and a cancelled drag does not fade', async () => {
  const { doc, view } = await showAudio(app, [half]);
  const handle = view.el.querySelector('.fade-handle')!;
  await drag(handle, [6, 6], [8, 6]);
  await drag(view.el.querySelector('.hud-knob')!, [9, 9], [11, 7]);
  const release = await press(handle, [6, 6], [206, 6]);
  handle.dispatchEvent(new PointerEvent('pointercancel', { pointerId: 1 }));
  await release();
  expect(doc.history.entries).toHaveLength(1);
});

test('the knob previews its gain while it turns, and applies it to the selection on release', async () => {
  const { doc, view } = await showAudio(app, [half]);
  const knob = view.el.querySelector('.hud-knob')!;
  doc.setSelection(1000, 2000);
  const release = await press(knob, [9, 9], [49, 9]);
  expect(app.previewFx).toMatchObject([{ kind: 1, params: [10, 10, 1] }]);
  expect(doc.history.entries).toHaveLength(1);
  await release();
  expect(app.previewFx).toBeNull();
  await expect.poll(() => doc.history.undoLabel).toBe('Amplify');
  expect(sampleAt(doc, 1500)).toBeCloseTo(0.5 * 10 ** 0.5);
  expect([sampleAt(doc, 999), sampleAt(doc, 2000)]).toEqual([0.5, 0.5]);
});

test('keys turn the knob, and Escape or a loss of focus resets it', async () => {
  const { doc, view } = await showAudio(app, [half]);
  const knob = view.el.querySelector<HTMLElement>('.hud-knob')!;
  knob.focus();
  await userEvent.keyboard('{ArrowUp}{Shift>}{ArrowUp}{/Shift}{ArrowDown}');
  expect(knob.ariaValueNow).toBe('3');
  await userEvent.keyboard('{Escape}');
  expect([knob.ariaValueNow, doc.history.canUndo]).toEqual(['0', false]);
  await userEvent.keyboard('{ArrowUp}');
  view.surface.focus();
  expect([knob.ariaValueNow, app.previewFx]).toEqual(['0', null]);
  knob.focus();
  await userEvent.keyboard('{ArrowDown}{Enter}');
  await expect.poll(() => doc.history.undoLabel).toBe('Amplify');
  expect(sampleAt(doc, 0)).toBeCloseTo(0.5 * 10 ** (-0.5 / 20));
});

test('the HUD can only be dragged within the lanes, and a double click resets its position', async () => {
  const { view } = await showAudio(app, [half]);
  const hud = view.el.querySelector<HTMLElement>('.level-hud')!;
  const grip = hud.querySelector('.hud-grip')!;
  const { left, top } = hud.getBoundingClientRect();
  await drag(grip, [5, 5], [-900, 2000]);
  const lanes = view.surface.getBoundingClientRect();
  expect(hud.getBoundingClientRect()).toMatchObject({ left: lanes.left, bottom: lanes.bottom });
  await userEvent.dblClick(grip);
  expect(hud.getBoundingClientRect()).toMatchObject({ left, top });
});

test('arrow keys on the lanes move the playhead and the selection by ten pixels', async () => {
  const { doc, view } = await showAudio(app, [half]);
  doc.setCursor(50_000);
  view.focus();
  const places: (number | string)[] = [];
  for (const key of [
    '{ArrowRight}',
    '{Alt>}{ArrowLeft}{/Alt}',
    '{Shift>}{ArrowRight}{ArrowRight}{/Shift}',
    '{Shift>}{ArrowLeft}{/Shift}',
    '{Escape}',
  ]) {
    await userEvent.keyboard(key);
    places.push(doc.cursor, `${doc.selection.start}-${doc.selection.end}`);
  }
  expect(places).toEqual([
    ...[51_000, '0-0', 50_999, '0-0', 52_999, '50999-52999'],
    ...[51_999, '50999-51999', 51_999, '51999-51999'],
  ]);
  doc.setView(0, 52_000);
  await userEvent.keyboard('{ArrowRight}');
  expect([doc.cursor, doc.view.start, doc.view.end]).toEqual([52_519, 26_519, 78_519]);
});

test('the wheel zooms around the pointer, scrolls with Shift and zooms vertically with Alt', async () => {
  const { doc, view } = await showAudio(app, [half]);
  const { left, top } = view.surface.getBoundingClientRect();
  const turn = (wheel: WheelEventInit) => {
    const event = new WheelEvent('wheel', {
      clientX: left + 500,
      clientY: top + 100,
      bubbles: true,
      cancelable: true,
      ...wheel,
    });
    view.surface.dispatchEvent(event);
    expect(event.defaultPrevented).toBe(true);
    return doc.view;
  };
  const zoomed = turn({ deltaY: -277.6 });
  expect([zoomed.start, zoomed.end]).toEqual([25_000, 75_000].map((frame) => expect.closeTo(frame, -2)));
  expect(turn({ deltaY: 100, shiftKey: true }).start - zoomed.start).toBeCloseTo(5000, -2);
  expect(turn({ deltaY: -1, deltaMode: 1, altKey: true }).amp).toBeCloseTo(1.0015 ** 16);
});

test('a pinch on a trackpad zooms the page while that is zoomed, and otherwise the waveform', async () => {
  const { doc, view } = await showAudio(app, [half]);
  const { end } = doc.view;
  const pinchZoomsPage = () =>
    view.surface.dispatchEvent(new WheelEvent('wheel', { deltaY: -100, ctrlKey: true, cancelable: true }));
  document.documentElement.toggleAttribute('data-zoomed', true);
  expect([pinchZoomsPage(), doc.view.end]).toEqual([true, end]);
  document.documentElement.removeAttribute('data-zoomed');
  expect(pinchZoomsPage()).toBe(false);
  expect(doc.view.end).toBeLessThan(end);
});

test('the wheel zooms a file that is not drawn yet', () => {
  const doc = openAudio(app, [half]);
  const { surface } = app.currentView!;
  const { left } = surface!.getBoundingClientRect();
  surface!.dispatchEvent(new WheelEvent('wheel', { clientX: left + 500, deltaY: -277.6 }));
  expect([doc.view.start, doc.view.end]).toEqual([25_000, 75_000].map((frame) => expect.closeTo(frame, -2)));
});

test('dragging a marker is one undo step, and stops at the end of the file', async () => {
  const { doc, view } = await showAudio(app, [half]);
  const markers = [createMarker({ start: 20_000, duration: 10_000 }), createMarker({ start: 50_000 })];
  doc.apply('Add', { ...doc.state, markers });
  const ruler = view.el.querySelector('.time-ruler')!;
  await drag(ruler, [200, 20]);
  expect(doc.history.undoLabel).toBe('Add');
  expect([...view.selectedMarkers]).toEqual([markers[0].id]);
  const release = await press(ruler, [202, 20], [302, 20]);
  expect(view.markers()[0].start).toBe(30_000);
  expect(doc.state.markers).toBe(markers);
  await release();
  expect(doc.state.markers[0].start).toBe(30_000);
  await drag(ruler, [300, 20], [1050, 20]);
  expect(doc.state.markers).toMatchObject([{ start: 50_000 }, { start: 90_000 }]);
  expect(doc.history.entries.map(({ label }) => label)).toEqual([
    'Open',
    'Add',
    'Move Marker',
    'Move Marker',
  ]);
  // A click often moves the mouse a little.
  await drag(ruler, [500, 5], [502, 5]);
  expect(doc.cursor).toBe(50_000);
});

test('playback returns to where the playhead was dropped, however long it was held there', async () => {
  const { doc, view } = await showAudio(app, [half]);
  await app.play();
  const release = await press(view.el.querySelector('.time-ruler')!, [200, 5], [500, 5]);
  await expect.poll(() => app.playhead).toBeGreaterThan(55_000);
  await release();
  app.stop();
  expect(doc.cursor).toBe(50_000);
});

test('while scrubbing, the playhead is at the pointer, and its moves do not interrupt the snippets', async () => {
  app.prefs.set('scrubAudio', true);
  const { doc, view } = await showAudio(app, [half]);
  const seek = vi.spyOn(app.engine, 'seek');
  await drag(view.el.querySelector('.time-ruler')!, [200, 5], [500, 5]);
  expect(app.playhead).toBe(50_000);
  expect(seek).not.toHaveBeenCalled();
  app.stop();
  expect(doc.cursor).toBe(50_000);
});

test('a tap on the ruler moves the playhead, and markers have a larger touch target', async () => {
  const { doc, view } = await showAudio(app, [half]);
  doc.apply('Add', { ...doc.state, markers: [createMarker({ start: 50_000 })] });
  const ruler = view.el.querySelector('.time-ruler')!;
  await touch(ruler, 'touchStart', [300, 22]);
  await touch(ruler, 'touchEnd');
  expect(doc.cursor).toBe(30_000);
  await touch(ruler, 'touchStart', [490, 22]);
  for (const x of [520, 560, 590]) await touch(ruler, 'touchMove', [x, 22]);
  await touch(ruler, 'touchEnd');
  expect(doc.state.markers[0].start).toBe(60_000);
});

test('after a click on the ruler, keys act on the waveform', async () => {
  const { view } = await showAudio(app, [half]);
  preventButtonFocus(view.el);
  view.surface.blur();
  await userEvent.click(view.el.querySelector('.time-ruler')!);
  expect(document.activeElement).toBe(view.surface);
});

test('dragging in the overview moves or resizes the visible range within the file', async () => {
  const { doc, view } = await showAudio(app, [half]);
  const overview = view.el.querySelector('.overview-bar')!;
  const seen = () => [doc.view.start, doc.view.end].map(Math.round);
  doc.setView(40_000, 80_000);
  await drag(overview, [600, 10], [700, 10]);
  expect(seen()).toEqual([50_000, 90_000]);
  await drag(overview, [500, 10], [-300, 10]);
  expect(seen()).toEqual([0, 90_000]);
  await drag(overview, [900, 10], [300, 10]);
  expect(seen()).toEqual([0, 30_000]);
  await drag(overview, [0, 10], [900, 10]);
  expect(seen()).toEqual([29_984, 30_000]);
  await drag(overview, [700, 10]);
  expect(seen()).toEqual([69_992, 70_008]);
  await drag(overview, [698, 10], [498, 10]);
  expect(seen()).toEqual([49_992, 50_008]);
});

test('only the visible view has a GPU context, and a view is redrawn when it is shown again', async () => {
  const canvasOf = () => app.currentView!.el.querySelector<HTMLCanvasElement>('.wave-canvas');
  const isLive = (canvas: HTMLCanvasElement | null) => !canvas?.getContext('webgl2')?.isContextLost();
  const first = await showAudio(app, [half]);
  const firstCanvas = canvasOf();
  await showAudio(app, [half]);
  expect([isLive(firstCanvas), isLive(canvasOf())]).toEqual([false, true]);
  app.activate(first.doc);
  await nextFrames(2);
  expect(canvasOf()).not.toBe(firstCanvas);
  expect(isLive(canvasOf())).toBe(true);
});
