import { expect, test } from 'vitest';
import { AudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import type { AppDocument } from '../../core/documents/document';
import type { SessionDocument, SessionState, SessionTrack } from '../../core/session';
import { createEditorApp } from '../../waveform/commands/test-app';
import { fittingZoom, trackCommands } from './tracks';

/** Enough of a session for the commands on its tracks. */
function openSession(app: App, tracks: Partial<SessionTrack>[]): { state: SessionState; steps: string[] } {
  app.registerDocumentKind('session', {
    graph: () => ({ graph: { tracks: [] }, sources: new Map() }),
  });
  app.commands.register(trackCommands);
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
