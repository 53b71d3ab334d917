import type { App } from '../core/app';
import type { AppDocument } from '../core/documents/document';
import { type PreferenceExtension, preferenceSections } from '../core/prefs/preference-section';
import { confirmDialog } from '../core/ui/dialog';
import { recordingCommands } from './commands';
import { buildDevicesSection } from './devices-section';
import { Recorder } from './recorder';

/** Attaches the recorder, its commands and the preferences of its devices. */
export function registerRecording(app: App): void {
  const recorder = new Recorder(app);
  app.recorder = recorder;
  app.recording = false;
  app.inputMetering = false;
  app.endRecordingInto = async (document, { force }) => {
    if (recorder.owner !== document) return true;
    if (force) await recorder.end(`"${document.name}" is being closed`);
    else if (recorder.phase === 'recording' && !(await asksToStop(document))) return false;
    else await recorder.stop();
    return true;
  };
  app.commands.register(recordingCommands(recorder));
  preferenceSections.add(devicesSection);
}

/**
 * Asks before a recording is stopped, since a performance can't be repeated after a mistake. Recording continues
 * meanwhile.
 */
function asksToStop({ name }: AppDocument): Promise<boolean> {
  return confirmDialog({
    title: 'Stop Recording?',
    message: `"${name}" is being recorded. Do you want to stop the recording and close it?`,
    confirm: 'Stop and Close',
  });
}

const devicesSection: PreferenceExtension = {
  category: 'audioHardware',
  title: 'Devices',
  keywords: 'input microphone device latency output',
  keys: ['inputDevice', 'outputDevice'],
  build: buildDevicesSection,
};

declare module '../core/services' {
  interface AppServices {
    recorder?: Recorder;
  }
}
