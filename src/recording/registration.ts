import type { App } from '../core/app';
import { type PreferenceSection, preferenceSections } from '../core/prefs/preference-section';
import { recordingCommands } from './commands';
import { buildDevicesSection } from './devices-section';
import { Recorder } from './recorder';

/** Attaches the recorder, its commands and the choice of its devices. */
export function registerRecording(app: App): void {
  const recorder = new Recorder(app);
  app.recorder = recorder;
  app.recording = false;
  app.inputMetering = false;
  app.endRecordingInto = async (document) => {
    if (recorder.owner === document) await recorder.end(`"${document.name}" is being closed`);
  };
  app.commands.register(recordingCommands(recorder));
  preferenceSections.add(devicesSection);
}

const devicesSection: PreferenceSection = {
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
