import type { App } from '../core/app';
import { isSession } from '../core/session';
import type { SessionDocument } from '../session/document';
import { LiveTrackControls } from './tracks/track-controls';

/** Creates the live track controls of each session, and records their movements as automation during playback. */
export function recordAutomation(app: App): void {
  let recordedSession: SessionDocument | null = null;
  app.on('documents', () => {
    for (const session of app.documents.filter(isSession))
      session.controls ??= new LiveTrackControls(app, session);
  });
  app.on('transport', (state) => {
    const { engine, transport } = app;
    if (state === 'playing' || state === 'recording') {
      const { document } = transport;
      if (!isSession(document) || !engine.playing || document === recordedSession || transport.scrubbing)
        return;
      recordedSession = document;
      document.controls.begin();
    } else if (recordedSession && !engine.playing) {
      const session = recordedSession;
      recordedSession = null;
      session.controls.commit(engine.lastPos.frame);
    }
  });
  app.engine.on('jump', (from, to) => recordedSession?.controls.jump(from, to));
  app.engine.on('meters', () => recordedSession?.controls.applyJumps());
}
