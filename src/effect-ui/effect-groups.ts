import type { App } from '../core/app';
import { effectCategories } from '../core/effect-menu';
import { groupAlphabetically } from '../core/ui/menu-items';
import type { EffectDefinition } from '../effects/definition';
import { effectRegistry } from '../effects/registry';

export interface EffectGroupList {
  readonly label: string;
  readonly effects: readonly EffectDefinition[];
}

/** The effects in groups: by category or by name, as the user has set for the menus. */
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
  // Effects that are not in the menu come last in their group.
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
