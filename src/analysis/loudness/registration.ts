/*
 * Adds the Match Loudness panel and a command that opens it and then passes it the active audio
 * file, if there is one.
 */
import { activeAudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';

export function registerMatchLoudness(app: App): void {
  app.registerPanel({
    id: 'loudness',
    title: 'Match Loudness',
    create: async (app) => (await import('./panel')).createMatchLoudnessPanel(app),
    near: ['properties', 'assistant', 'effects'],
  });
  app.commands.register({
    id: 'fx.matchLoudness',
    label: 'Match Loudness...',
    afterEdits: true,
    async run(app) {
      app.dock?.openPanel('loudness');
      // The active document is looked up after this wait, so it is the one that is active once the
      // panel is ready.
      await app.dock?.whenReady('loudness');
      const document = activeAudioDocument(app);
      if (document) app.matchLoudnessAdd?.(document);
    },
  });
}
