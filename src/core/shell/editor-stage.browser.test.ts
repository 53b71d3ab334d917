import { beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { AudioDocument } from '../../audio/audio-document';
import { AudioEngine } from '../../engine/engine';
import { App } from '../app';
import type { PanelInstance } from '../dock/panel';
import type { EditorView } from '../documents/document';
import { Prefs } from '../prefs';
import { buildElement } from '../ui/element';
import { createEditorPanel } from './editor-stage';

const frame = vi.fn();
let app: App;
let panel: PanelInstance;

beforeEach(() => {
  app = new App(new AudioEngine(), new Prefs(null));
  app.registerDocumentKind('audio', {
    view: (_, document): EditorView => ({
      el: buildElement('div', document.name),
      frame: () => frame(document.name),
      focus() {},
      destroy: vi.fn(),
    }),
  });
  panel = createEditorPanel(app);
  document.body.replaceChildren(panel.el);
  panel.show!();
});

const openFile = (name: string) => app.addDocument(AudioDocument.blank({ name, seconds: 1 }));
const stage = () => panel.el.querySelector('.editor-stage')!.textContent;

/** The number of times the view is drawn in the next display frames. */
async function countDraws(frames = 5): Promise<number> {
  await nextFrame();
  frame.mockClear();
  for (let i = 0; i < frames; i++) await nextFrame();
  return frame.mock.calls.length;
}

const nextFrame = () => new Promise(requestAnimationFrame);

test('each file keeps the same view until it closes', async () => {
  const [a, b] = ['A', 'B'].map(openFile);
  const viewOfB = app.currentView!;
  app.activate(a);
  expect(stage()).toBe('A');
  app.activate(b);
  expect(app.currentView).toBe(viewOfB);
  await app.closeDocument(b);
  expect(viewOfB.destroy).toHaveBeenCalledOnce();
  expect(stage()).toBe('A');
  await app.closeDocument(a);
  expect(stage()).toContain('No file open');
});

test('draws once per frame on request, continuously during playback, and never while idle or hidden', async () => {
  openFile('A');
  await nextFrame();
  expect(await countDraws()).toBe(0);
  const playing = vi.spyOn(app.engine, 'playing', 'get').mockReturnValue(true);
  for (let i = 0; i < 10; i++) app.requestRender!();
  expect(await countDraws()).toBe(5);
  panel.hide!();
  expect(await countDraws()).toBe(0);
  playing.mockReturnValue(false);
  panel.show!();
  expect(await countDraws()).toBe(0);
});

test('the tooltip of a button shows the custom shortcut', async () => {
  app.commands.register(['transport.play', 'transport.toggle'].map((id) => ({ id, label: id, run() {} })));
  openFile('A');
  const play = panel.el.querySelector<HTMLElement>('[data-command="transport.play"]')!;
  const names = [];
  for (const keys of [null, ['Shift+P', 'F8'], []]) {
    if (keys) app.commands.setShortcuts('transport.toggle', keys);
    await nextFrame();
    expect(play.ariaLabel).toBe(play.title);
    names.push(play.title);
  }
  expect(names).toEqual(['Play (Space)', 'Play (Shift+P)', 'Play']);
  app.commands.resetShortcuts();
  await nextFrame();
  expect(play.title).toBe('Play (Space)');
});

test('a double-click on Record runs it once, so that it neither ends nor repeats a recording', async () => {
  const run = vi.fn();
  app.commands.register({ id: 'transport.record', label: 'Record', run });
  openFile('A');
  await nextFrame();
  const record = panel.el.querySelector('[data-command="transport.record"]')!;
  await userEvent.dblClick(record);
  expect(run).toHaveBeenCalledOnce();
  await userEvent.tripleClick(record);
  expect(run).toHaveBeenCalledTimes(3);
});

test('holding Rewind runs it repeatedly in small steps', async () => {
  const run = vi.fn();
  app.commands.register({ id: 'transport.rewind', label: 'Rewind', run });
  openFile('A');
  await nextFrame();
  const rewind = panel.el.querySelector('[data-command="transport.rewind"]')!;
  vi.useFakeTimers();
  rewind.dispatchEvent(new PointerEvent('pointerdown', { button: 0 }));
  vi.advanceTimersByTime(350 + 60 * 4 + 10);
  rewind.dispatchEvent(new PointerEvent('pointerup'));
  vi.advanceTimersByTime(1000);
  vi.useRealTimers();
  expect(run.mock.calls.map(([, args]) => args)).toEqual(Array(5).fill({ shuttle: true }));
});
