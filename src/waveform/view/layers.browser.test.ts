import { expect, test, vi } from 'vitest';
import { buildElement } from '../../core/ui/element';
import { createChannel } from '../commands/test-app';
import type { LayerRect, ViewLayer } from './layer';
import { createEditorOnPage, drag, showAudio } from './test-view';

test('a layer gets its height and handles presses first, unless it is hidden', async () => {
  const app = await createEditorOnPage();
  const { doc, view } = await showAudio(app, [createChannel(100_000, () => 0)]);
  const places: LayerRect[] = [];
  const phases: string[] = [];
  let visible = true;
  const layer: ViewLayer = {
    share: 0.5,
    visible: () => visible,
    layout: (rect) => places.push(rect),
    pointer: ({ clientY }, phase) => {
      phases.push(phase);
      return clientY - view.surface.getBoundingClientRect().top >= places[0].y;
    },
  };
  view.layers.push(layer, { share: 0.6, visible: () => visible });
  view.layout();
  expect(view.waveHeight).toBe(Math.round(view.height * 0.15));
  view.layers.pop();
  view.layout();
  expect(places[1]).toMatchObject({ x: 0, y: 100, width: 1000, height: 100 });
  places.shift();
  await drag(view.surface, [200, 150], [300, 150]);
  expect(phases).toEqual(['down', 'move', 'up']);
  expect(doc.hasSelection).toBe(false);
  await drag(view.surface, [200, 50], [300, 50]);
  expect(doc.selection).toMatchObject({ start: 20_000, end: 30_000 });
  visible = false;
  view.layout();
  expect([view.waveHeight, places.length]).toEqual([200, 1]);
  await drag(view.surface, [400, 150], [500, 150]);
  expect(phases).toEqual(['down', 'move', 'up', 'down']);
});

test('elements of a layer handle their own presses, and hiding the view hides its layers', async () => {
  const app = await createEditorOnPage();
  const { doc, view } = await showAudio(app, [createChannel(100_000, () => 0)]);
  const divider = buildElement('div', {
    style: { position: 'absolute', inset: '100px 0 auto', height: '8px' },
  });
  const hide = vi.fn();
  view.surface.append(divider);
  view.layers.push({ hide });
  await drag(divider, [200, 4], [300, 4]);
  expect([doc.hasSelection, hide.mock.calls.length]).toEqual([false, 0]);
  await showAudio(app, [createChannel(100, () => 0)]);
  expect(hide).toHaveBeenCalledOnce();
});
