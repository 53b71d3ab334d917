import type { App } from '../../core/app';
import { findSetGlyph } from '../../core/ui/icon-set';
import { registerIcons } from '../../core/ui/icons';
import { createAssistantPanel } from './panel';

const glyphs = [
  ['sa-dialogue', 'mic'],
  ['sa-music', 'music'],
  ['sa-sfx', 'sparkles'],
  ['sa-ambience', 'waves'],
] as const;

export function registerSoundAssistant(app: App): void {
  registerIcons(Object.fromEntries(glyphs.map(([name, glyph]) => [name, findSetGlyph(glyph)!])));
  app.registerPanel({
    id: 'assistant',
    title: 'Sound Assistant',
    create: createAssistantPanel,
    near: ['properties', 'effects'],
  });
}
