import { activeAudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import type { MatchLoudnessPanel } from './panel';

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
    async run(app) {
      app.dock?.openPanel('loudness');
      const panel = (await app.dock?.whenReady('loudness')) as MatchLoudnessPanel | null;
      const document = activeAudioDocument(app);
      if (document) panel?.add(document);
    },
  });
}
