import { activeAudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';

/** New sound fits the file that it goes into, or the next new file. */
export function generatorRate(app: App): number {
  return activeAudioDocument(app)?.sampleRate ?? (app.prefs.get('defaultRate') || 48000);
}

export function generatorChannels(app: App, file = activeAudioDocument(app)): number {
  return file?.channelCount ?? (app.prefs.get('defaultChannels') === 1 ? 1 : 2);
}
