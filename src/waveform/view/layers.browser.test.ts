import { expect, test } from 'vitest';
import { createChannel } from '../commands/test-app';
import type { LayerRect, ViewLayer } from './layer';
import { createEditorOnPage, drag, showAudio } from './test-view';

test('a layer gets its band, the first chance at a press, and nothing while it is hidden', async () => {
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
