import type { App } from '../core/app';
import { isSession } from '../core/session';
import type { SessionDocument } from '../session/document';
import { LiveTrackControls } from './tracks/track-controls';

/** Gives every session its live controls, and has them write what was moved while it played. */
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
  app.engine.on('meters', () => recordedSession?.controls.follow());
}
