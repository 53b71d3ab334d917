import type { App } from '../../core/app';
import { keepsFilesInBrowser } from '../../core/storage-place';

/** Attaches what makes sound from nothing. Its dialogs are fetched when they are first opened. */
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
      // It is a server that speaks. Where there should be one and is not, the command says so.
      enabled: () => !keepsFilesInBrowser(),
      once: true,
      run: async () => (await import('./speech')).generateSpeech(app),
    },
  ]);
}
