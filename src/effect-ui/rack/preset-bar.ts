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

/** No preset has this name, since names are never empty. */
const custom = '';

export interface RackPresetActions {
  /** The rack to save. */
  rack(): EffectsRack | undefined;
  /** Gets the rack of a preset, or an empty one. */
  load(rack: EffectsRack): void;
  /** Says that the empty rack was chosen. */
  readonly cleared: string;
}

/** The presets of racks to choose from, with the buttons that save and delete them. Names are typed into `entry`. */
export function createRackPresets({ prefs }: App, actions: () => RackPresetActions, entry: HTMLElement) {
  let presets = listRackPresets(prefs);
  /** Among presets that are alike, the one that was chosen or saved last. */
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
        // A press with the mouse has left it in the editor, say, where the next Space plays.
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
    /** Takes over presets that have changed. */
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
      // An open list would close.
      if (listed !== JSON.stringify(options)) {
        listed = JSON.stringify(options);
        select.replaceChildren(...options.map(([value, label]) => buildElement('option', { value }, label)));
      }
      select.value = chosen?.name ?? (isCustom ? custom : defaultRackPreset);
      remove.disabled = !chosen;
    },
  };
}
