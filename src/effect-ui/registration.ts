import type { App } from '../core/app';
import { registerEffectCommands } from './effect-commands';
import { registerFavorites } from './favorites/registration';
import { registerGenerators } from './generators/registration';
import { manageImpulses } from './needed-impulses';
import { quickEdits } from './quick-edits';
import { registerEffectsRack } from './rack/registration';
import { restorationCommands } from './restoration-commands';

/** Registers effects, the Effects Rack, favorites and generators. */
export function registerEffects(app: App): void {
  app.commands.register(quickEdits);
  registerEffectCommands(app);
  app.commands.register(restorationCommands);
  registerEffectsRack(app);
  registerFavorites(app);
  registerGenerators(app);
  manageImpulses(app);
}
