import type { App } from '../core/app';
import { propertySections } from '../panels/property-sections';
import { sessionPropertiesSection } from './properties/section';
import { recordAutomation } from './record-automation';
import { SessionRecorder } from './recording/session-recorder';
import { sessionKind } from './session-kind';
import { syncRenders } from './sync-renders';
import { videoPropertySection } from './video/properties';

/**
 * Adds viewing, playback and recording of sessions to the App, and their properties. Lazily loaded with the first
 * session.
 */
export function attachSessionEditor(app: App): SessionRecorder {
  app.registerDocumentKind('session', sessionKind);
  propertySections.add(sessionPropertiesSection);
  propertySections.add(videoPropertySection);
  recordAutomation(app);
  syncRenders(app);
  return new SessionRecorder(app);
}
