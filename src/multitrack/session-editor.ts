import type { App } from '../core/app';
import { recordAutomation } from './record-automation';
import { SessionRecorder } from './recording/session-recorder';
import { sessionKind } from './session-kind';
import { syncRenders } from './sync-renders';

/** Has the App show, play and record sessions. Its script comes with the first one. */
export function attachSessionEditor(app: App): SessionRecorder {
  app.registerDocumentKind('session', sessionKind);
  recordAutomation(app);
  syncRenders(app);
  return new SessionRecorder(app);
}
