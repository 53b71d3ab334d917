import { beforeEach, expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { AudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import { SessionDocument } from '../../session/document';
import { createEditorApp } from '../../waveform/commands/test-app';

let app: App;
let file: AudioDocument;

beforeEach(() => {
  app = createEditorApp();
  file = app.addDocument(AudioDocument.blank({ seconds: 10 }));
  file.setView(0, 100000);
});

test.each([
  ['transport.right', [0, 0, 0], [0, 0, 1000]],
  ['transport.left', [0, 0, 500], [0, 0, 0]],
  ['transport.toOutPoint', [100, 200, 0], [100, 200, 200]],
  ['edit.inPointRight', [0, 0, 5000], [5000, 6000, 5000]],
  ['edit.outPointToStart', [100, 200, 0], [0, 100, 0]],
  ['edit.inPointToEnd', [100, 200, 0], [200, 480000, 0]],
  ['edit.setInPoint', [100, 9000, 5000], [5000, 9000, 5000]],
  ['edit.setInPoint', [100, 4000, 5000], [5000, 480000, 5000]],
  ['edit.setOutPoint', [7000, 9000, 5000], [0, 5000, 5000]],
])('%s makes selection and cursor %j into %j', async (command, [start, end, cursor], expected) => {
  file.setSelection(start, end);
  file.setCursor(cursor);
  await app.commands.run(command);
  expect([file.selection.start, file.selection.end, file.cursor]).toEqual(expected);
});

test.each([
  ['view.scrollRight', [10000, 110000]],
  ['view.scrollPageRight', [100000, 200000]],
  ['view.zoomWayInPoint', [0, 250]],
  ['view.zoomResetTime', [0, 480000]],
  ['transport.pageRight', [100000, 200000]],
])('%s shows %j', async (command, expected) => {
  await app.commands.run(command);
  expect([file.view.start, file.view.end]).toEqual(expected);
});

test('in and out points select a range of an empty session, and steps forwards do not leave it', async () => {
  const session = app.addDocument(new SessionDocument());
  session.setCursor(240000);
  await app.commands.run('edit.setInPoint');
  session.setCursor(480000);
  await app.commands.run('edit.setOutPoint');
  expect(session.selection).toMatchObject({ start: 240000, end: 480000 });
  await app.commands.run('transport.forward');
  expect(session.cursor).toBe(480000);
});

test('a typed time is parsed in the current format, and an invalid one keeps the dialog open', async () => {
  app.prefs.set('timeFormat', 'smpte2997');
  const jump = app.commands.run('transport.jumpToTime');
  await userEvent.keyboard('soon{Enter}');
  expect(document.querySelector('.dialog')!.textContent).toContain('Enter a time in the current time');
  await userEvent.keyboard('{Control>}a{/Control}00:00:00:02{Enter}');
  await jump;
  expect(file.cursor).toBe(3203);
  expect(app.formatTime(file.cursor)).toBe('00:00:00:02');
});
