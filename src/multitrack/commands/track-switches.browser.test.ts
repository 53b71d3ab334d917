import { expect, test } from 'vitest';
import type { App } from '../../core/app';
import { SessionDocument } from '../../session/document';
import type { SessionState, Track } from '../../session/records';
import { createEditorApp } from '../../waveform/commands/test-app';
import { recordAutomation } from '../record-automation';
import { trackSwitches } from './track-switches';
import { fittingZoom } from './view';

/** Opens a session with these tracks. */
function openSession(app: App, template: Partial<Track>[]): SessionDocument {
  app.registerDocumentKind('session', {
    graph: () => ({ graph: { tracks: [] }, sources: new Map() }),
  });
  recordAutomation(app);
  app.commands.register(trackSwitches);
  return app.addDocument(new SessionDocument({ template }));
}

const steps = ({ history }: SessionDocument) => history.entries.slice(1).map(({ label }) => label);

test('Mute All mutes all tracks in one undo step, or unmutes them if all are muted', async () => {
  const app = createEditorApp();
  const session = openSession(app, [
    { id: 'a', type: 'audio', mute: true },
    { id: 'b', type: 'bus', mute: false },
  ]);
  const muted = () => session.state.tracks.map(({ mute }) => mute);
  await app.commands.run('mt.toggleMuteAll');
  expect(muted()).toEqual([true, true]);
  await app.commands.run('mt.toggleMuteAll');
  await app.commands.run('mt.toggleMute');
  expect(muted()).toEqual([true, false]);
  expect(steps(session)).toEqual(['Mute All On', 'Mute All Off', 'Mute On']);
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
  [[{ height: 10 }], 400, 4],
])('the tracks %j fill %i pixels at a zoom of %f', (tracks, height, zoom) => {
  const master = { height: 0, hidden: true };
  expect(fittingZoom({ tracks, master } as unknown as SessionState, height)).toBe(zoom);
});
