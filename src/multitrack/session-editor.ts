import type { App } from '../core/app';
import { recordAutomation } from './record-automation';
import { SessionRecorder } from './recording/session-recorder';
import { sessionKind } from './session-kind';
import { syncRenders } from './sync-renders';

/** Adds viewing, playback and recording of sessions to the App. Lazily loaded with the first session. */
export function attachSessionEditor(app: App): SessionRecorder {
  app.registerDocumentKind('session', sessionKind);
  recordAutomation(app);
  syncRenders(app);
  return new SessionRecorder(app);
}
