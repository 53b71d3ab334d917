import type { App } from '../../core/app';
import { registerIcons } from '../../core/ui/icons';
import { findLibraryIcon } from '../../core/ui/library-icons';

const glyphs = [
  ['sa-dialogue', 'mic'],
  ['sa-music', 'music'],
  ['sa-sfx', 'sparkles'],
  ['sa-ambience', 'waves'],
] as const;

export function registerSoundAssistant(app: App): void {
  registerIcons(Object.fromEntries(glyphs.map(([name, glyph]) => [name, findLibraryIcon(glyph)!])));
  app.registerPanel({
    id: 'assistant',
    title: 'Sound Assistant',
    hint: 'Open an audio file or a multitrack session, then assign an audio type here.',
    create: async (app) => (await import('./panel')).createAssistantPanel(app),
    near: ['properties', 'effects'],
  });
}
