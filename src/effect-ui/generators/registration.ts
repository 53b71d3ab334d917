import type { App } from '../../core/app';
import { keepsFilesInBrowser } from '../../core/storage-place';

/** Registers the generators. Their dialogs are lazily loaded. */
export function registerGenerators(app: App): void {
  const load = () => import('./commands');
  app.commands.register([
    {
      id: 'gen.tones',
      label: 'Tones...',
      afterEdits: true,
      once: true,
      run: async () => (await load()).generateTones(app),
    },
    {
      id: 'gen.noise',
      label: 'Noise...',
      afterEdits: true,
      once: true,
      run: async () => (await load()).generateNoise(app),
    },
    {
      id: 'gen.silence',
      label: 'Silence...',
      afterEdits: true,
      once: true,
      run: async () => (await load()).generateSilence(app),
    },
    {
      id: 'gen.speech',
      label: 'Speech...',
      afterEdits: true,
      // Speech needs a server. If the server should exist but doesn't, the command shows an error.
      enabled: () => !keepsFilesInBrowser(),
      once: true,
      run: async () => (await import('./speech')).generateSpeech(app),
    },
  ]);
}
