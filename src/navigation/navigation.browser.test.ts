import { beforeEach, expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { AudioDocument } from '../audio/audio-document';
import { App } from '../core/app';
import type { AppDocument } from '../core/documents/document';
import { Prefs } from '../core/prefs';
import type { SessionDocument, SessionState, SessionTrack } from '../core/session';
import { AudioEngine } from '../engine/engine';
import { registerEditor } from '../waveform/registration';
import { registerNavigation } from './registration';
import { fittingZoom } from './tracks';

let app: App;
let file: AudioDocument;

beforeEach(() => {
  app = new App(new AudioEngine(), new Prefs(null));
  registerEditor(app);
  registerNavigation(app);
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

test('a typed time is read in the current format, and a text that is no time stays open', async () => {
  app.prefs.set('timeFormat', 'smpte2997');
  const jump = app.commands.run('transport.jumpToTime');
  await userEvent.keyboard('soon{Enter}');
  expect(document.querySelector('.dialog')!.textContent).toContain('Enter a time in the current time');
  await userEvent.keyboard('{Control>}a{/Control}00:00:00:02{Enter}');
  await jump;
  expect(file.cursor).toBe(3203);
  expect(app.formatTime(file.cursor)).toBe('00:00:00:02');
});

test('the keyboard map gives the last word on default keys, and the user on all', () => {
  expect(app.commands.keysFor('file.close')).toEqual(['Mod+W', 'Alt+W']);
  expect(app.commands.commandFor('Home')).toBe('transport.toStart');
  app.prefs.set('shortcuts', { 'marker.add': ['F7'] });
  app.commands.reloadShortcuts();
  expect(app.commands.keysFor('marker.add')).toEqual(['F7']);
});

test('channels are switched one by one, never in a mono file', async () => {
  await app.commands.run('channel.left');
  expect(file.selection.channels).toEqual([false, true]);
  expect(app.commands.isEnabled('channel.center')).toBe(false);
  await app.commands.run('channel.all');
  expect(file.selection.channels).toEqual([true, true]);
  app.addDocument(AudioDocument.blank({ channels: 1 }));
  expect(['channel.left', 'channel.all'].map((id) => app.commands.isEnabled(id))).toEqual([false, false]);
});

/** Enough of a session for the commands on its tracks. */
function openSession(tracks: Partial<SessionTrack>[]): { state: SessionState; steps: string[] } {
  app.registerDocumentKind('session', {
    graph: () => ({ graph: { tracks: [] }, sources: new Map() }),
  });
  registerNavigation(app);
  const steps: string[] = [];
  const session = Object.assign(AudioDocument.blank() as AppDocument, {
    kind: 'session',
    selectedTrack: 'a',
    steps,
    apply(label: string, state: SessionState) {
      steps.push(label);
      Object.defineProperty(session, 'state', { value: state, configurable: true });
      return true;
    },
  }) as unknown as SessionDocument & { steps: string[] };
  const state = { tracks, master: { id: 'master', type: 'master' }, clips: [] };
  Object.defineProperty(session, 'state', { value: state, configurable: true });
  app.addDocument(session);
  return session;
}

test('all tracks are muted unless all are, in one step', async () => {
  const session = openSession([
    { id: 'a', type: 'audio', mute: true },
    { id: 'b', type: 'bus', mute: false },
  ]);
  const muted = () => session.state.tracks.map(({ mute }) => mute);
  await app.commands.run('mt.toggleMuteAll');
  expect(muted()).toEqual([true, true]);
  await app.commands.run('mt.toggleMuteAll');
  await app.commands.run('mt.toggleMute');
  expect(muted()).toEqual([true, false]);
  expect(session.steps).toEqual(['Mute All On', 'Mute All Off', 'Track']);
});

test.each([
  [[{ height: 100 }, { height: 100 }], 400, 2],
  [
    [
      { height: 100, hidden: true },
      { height: 100, minimized: true },
    ],
    400,
    1,
  ],
  [[{ height: 10 }], 400, 8],
])('the tracks %j fill %i pixels at a zoom of %f', (tracks, height, zoom) => {
  const master = { height: 0, hidden: true };
  expect(fittingZoom({ tracks, master } as unknown as SessionState, height)).toBe(zoom);
});
