import type { App } from '../core/app';
import { effectCategories } from '../core/effect-menu';
import { groupAlphabetically } from '../core/ui/menu-items';
import type { EffectDefinition } from '../effects/definition';
import { effectRegistry } from '../effects/registry';

export interface EffectGroupList {
  readonly label: string;
  readonly effects: readonly EffectDefinition[];
}

/** The effects to choose from, grouped as the user has the menus: by category, or by name. */
export function effectChooserGroups(
  { prefs }: App,
  filter: (definition: EffectDefinition) => boolean = () => true,
): EffectGroupList[] {
  const ungrouped = new Set([...effectRegistry.values()].filter(filter));
  const groups = effectCategories.map(({ label, effects }) => ({
    label,
    effects: effects.flatMap((id) => {
      const definition = effectRegistry.get(id);
      return definition && ungrouped.delete(definition) ? [definition] : [];
    }),
  }));
  // Effects without a place in the menu stand at the end of their own group.
  for (const definition of ungrouped)
    groups.find(({ label }) => label === definition.group)?.effects.push(definition);
  const filled = groups.filter(({ effects }) => effects.length > 0);
  if (prefs.get('fxMenuSort') !== 'name') return filled;
  const named = filled.flatMap(({ effects }) => effects).map((effect) => ({ label: effect.name, effect }));
  return groupAlphabetically(named).map(({ label, items }) => ({
    label,
    effects: items.map(({ effect }) => effect),
  }));
}
