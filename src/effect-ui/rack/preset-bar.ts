import type { App } from '../../core/app';
import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import { openNameEntry } from '../../core/ui/name-entry';
import { announce } from '../../core/ui/toast';
import { createRack, type EffectsRack } from '../../effects/rack/rack';
import {
  defaultRackPreset,
  deleteRackPreset,
  listRackPresets,
  matchesPreset,
  presetToRack,
  saveRackPreset,
} from './rack-presets';

/** The value of the option "(Custom)". Names of presets are never empty. */
const custom = '';

export interface RackPresetActions {
  /** The rack to save. */
  rack(): EffectsRack | undefined;
  /** Loads the rack of a preset, or an empty one. */
  load(rack: EffectsRack): void;
  /** Announced when the empty rack is chosen. */
  readonly cleared: string;
}

/** A select with the rack presets, and buttons to save and delete them. Names are typed into `entry`. */
export function createRackPresets({ prefs }: App, actions: () => RackPresetActions, entry: HTMLElement) {
  let presets = listRackPresets(prefs);
  /** The preset that was chosen or saved last. It has priority among equal presets. */
  let lastChosen = '';
  let listed = '';

  const select = buildElement('select', {
    'aria-label': 'Rack presets',
    onchange() {
      const { load, cleared } = actions();
      const preset = presets.find(({ name }) => name === select.value);
      lastChosen = select.value;
      load(preset ? presetToRack(preset.rack) : createRack());
      announce(preset ? `Rack preset ${preset.name}` : cleared);
    },
  });
  const save = buildIconButton('save', 'Save rack as a preset', {
    onclick: () =>
      openNameEntry(entry, {
        label: 'Preset name:',
        value: 'My Rack',
        // A click leaves the focus where it was, such as in the editor, where the next Space plays.
        returnFocus: document.querySelector<HTMLElement>(':focus') ?? save,
        onSave(typed) {
          const rack = actions().rack();
          if (!rack) return;
          lastChosen = saveRackPreset(prefs, typed, rack);
          announce(`Rack preset ${lastChosen} saved`);
        },
      }),
  });
  const remove = buildIconButton('trash-2', 'Delete rack preset', {
    onclick() {
      const name = select.value;
      if (document.activeElement === remove) select.focus();
      deleteRackPreset(prefs, name);
      announce(`Rack preset ${name} deleted`);
    },
  });

  return {
    controls: [select, save, remove],
    /** Reads the stored presets again. */
    refresh() {
      presets = listRackPresets(prefs);
    },
    show(rack: EffectsRack) {
      const matching = presets.filter((preset) => matchesPreset(rack, preset.rack));
      const chosen = matching.find(({ name }) => name === lastChosen) ?? matching[0];
      const isCustom = !chosen && rack.slots.some(Boolean);
      const names = [defaultRackPreset, ...presets.map(({ name }) => name)];
      const options = names.map((name) => [name, name]);
      if (isCustom) options.unshift([custom, '(Custom)']);
      // Replacing the options would close an open list.
      if (listed !== JSON.stringify(options)) {
        listed = JSON.stringify(options);
        select.replaceChildren(...options.map(([value, label]) => buildElement('option', { value }, label)));
      }
      select.value = chosen?.name ?? (isCustom ? custom : defaultRackPreset);
      remove.disabled = !chosen;
    },
  };
}
