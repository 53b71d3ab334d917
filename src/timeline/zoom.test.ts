import { beforeEach, expect, test } from 'vitest';
import { AudioDocument } from '../audio/audio-document';
import type { App } from '../core/app';
import { Prefs } from '../core/prefs';
import { followPlayhead, jumpPlayheadTo } from './playhead';
import { wheelZoom, zoomAroundPlayhead, zoomStepFactor } from './zoom';

let document: AudioDocument;
let app: App;
const view = () => [document.view.start, document.view.end].map((frame) => Math.round(frame));

beforeEach(() => {
  document = AudioDocument.blank({ seconds: 10 });
  document.setView(0, 96000);
  app = { prefs: new Prefs(null), active: document, playhead: 24000 } as unknown as App;
});

test('zooming keeps the position of the playhead or, if it is not visible, of the centre', () => {
  expect(zoomStepFactor(app)).toBe(0.5);
  zoomAroundPlayhead(app, 0.5);
  expect(view()).toEqual([12000, 60000]);
  Object.assign(app, { playhead: 400000 });
  zoomAroundPlayhead(app, 2);
  expect(view()).toEqual([0, 96000]);
  app.prefs.set('zoomStep', 100);
  expect(zoomStepFactor(app)).toBeCloseTo(0.1);
});

test('the wheel zooms around the pointer, or around a visible playhead if set so', () => {
  const up = { deltaY: -Math.log(2) / Math.log(1.0025), ctrlKey: false };
  wheelZoom(app, document, up, 750, 1000);
  expect(view()).toEqual([36000, 84000]);
  app.prefs.set('wheelZoomAnchor', 'playhead');
  wheelZoom(app, document, up, 0, 1000);
  expect(view()).toEqual([36000, 60000]);
  Object.assign(app, { playhead: 48000 });
  wheelZoom(app, document, { deltaY: -up.deltaY / 3, ctrlKey: true }, 0, 1000);
  expect(view()).toEqual([24000, 72000]);
});

test('zooming in does not scroll a view of minimum length', () => {
  document.setView(23992, 24008);
  zoomAroundPlayhead(app, 0.5);
  wheelZoom(app, document, { deltaY: -1000, ctrlKey: false }, 1000, 1000);
  expect(view()).toEqual([23992, 24008]);
});

test('during playback, the view scrolls by pages or continuously, and stops at the end of the file', () => {
  Object.assign(app, { playhead: 96480 });
  followPlayhead(app, document, 'page');
  expect(view()).toEqual([91680, 187680]);
  followPlayhead(app, document, 'center');
  expect(view()).toEqual([48480, 144480]);
  Object.assign(app, { playhead: 479000 });
  followPlayhead(app, document, 'center');
  expect(view()).toEqual([384000, 480000]);
  let redraws = 0;
  document.on('change', () => redraws++);
  followPlayhead(app, document, 'center');
  expect(redraws).toBe(0);
});

test('a jump out of the view centres it', () => {
  jumpPlayheadTo(app, 240000.4);
  expect([document.cursor, ...view()]).toEqual([240000, 192000, 288000]);
});
