import { activeAudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';

/** The sample rate of the active file or, without one, that of new files. */
export function generatorRate(app: App): number {
  return activeAudioDocument(app)?.sampleRate ?? (app.prefs.get('defaultRate') || 48000);
}

export function generatorChannels(app: App, file = activeAudioDocument(app)): number {
  return file?.channelCount ?? (app.prefs.get('defaultChannels') === 1 ? 1 : 2);
}
