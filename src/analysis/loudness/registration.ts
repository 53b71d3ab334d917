import { activeAudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import { createMatchLoudnessPanel } from './panel';

export function registerMatchLoudness(app: App): void {
  app.registerPanel({
    id: 'loudness',
    title: 'Match Loudness',
    create: createMatchLoudnessPanel,
    near: ['properties', 'assistant', 'effects'],
  });
  app.commands.register({
    id: 'fx.matchLoudness',
    label: 'Match Loudness...',
    run(app) {
      app.dock?.openPanel('loudness');
      const document = activeAudioDocument(app);
      if (document) app.matchLoudnessAdd?.(document);
    },
  });
}
