import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import { openNameEntry } from '../../core/ui/name-entry';
import { announce } from '../../core/ui/toast';
import { normalizeValues } from '../../effects/values';
import {
  type Adjustable,
  deleteUserPreset,
  findMatchingPreset,
  type ListedPreset,
  listPresets,
  saveUserPreset,
} from '../presets';
import type { EditedEffect } from './edited-effect';

/** The value of the option "(Custom)". Names of presets are never empty. */
const custom = '';

export interface PresetList {
  readonly select: HTMLSelectElement;
  readonly save: HTMLButtonElement;
  readonly remove: HTMLButtonElement;
}

/**
 * A select with the presets, and buttons to save and delete them. Names are typed into `entry`. Values that are not
 * parameters of `owner`, such as where generated sound is placed, stay unchanged when a preset is chosen.
 */
export function createPresetList(
  effect: Pick<EditedEffect, 'app' | 'def' | 'values' | 'load' | 'subscribe'>,
  entry: HTMLElement,
  owner: Adjustable = effect.def,
): PresetList {
  const { prefs } = effect.app;
  let matching: ListedPreset | undefined;
  /** The preset that was chosen or saved last. It has priority among presets with equal values. */
  let lastChosen = '';

  const select = buildElement('select', {
    'aria-label': 'Presets',
    onchange() {
      const preset = listPresets(prefs, owner).find(({ name }) => name === select.value);
      if (!preset) return;
      lastChosen = preset.name;
      effect.load({ ...effect.values, ...normalizeValues(owner, preset.values) });
      list();
      announce(`Preset ${preset.name}`);
    },
  });
  const save = buildIconButton('save', 'Save settings as a preset', {
    onclick: () =>
      openNameEntry(entry, {
        label: 'Preset name:',
        value: matching?.user ? matching.name : 'My Preset',
        returnFocus: save,
        onSave(typed) {
          lastChosen = saveUserPreset(prefs, owner, typed, effect.values);
          list();
          announce(`Preset ${lastChosen} saved`);
        },
      }),
  });
  const remove = buildIconButton('trash-2', 'Delete preset', {
    onclick() {
      const { name } = matching!;
      deleteUserPreset(prefs, owner.id, name);
      list();
      // The button is disabled now, and would lose the focus.
      select.focus();
      announce(`Preset ${name} deleted`);
    },
  });

  /** Updates the options. If no preset matches the values, the first one is "(Custom)". */
  function list(found = findMatchingPreset(prefs, owner, effect.values, lastChosen)): void {
    matching = found;
    const option = ({ name }: { name: string }) => buildElement('option', { value: name }, name);
    const [builtIn, saved] = [false, true].map((user) =>
      listPresets(prefs, owner).filter((preset) => preset.user === user),
    );
    select.replaceChildren(
      ...(found ? [] : [buildElement('option', { value: custom }, '(Custom)')]),
      ...builtIn.map(option),
      ...(saved.length > 0 ? [buildElement('optgroup', { label: 'Your Presets' }, saved.map(option))] : []),
    );
    select.value = found?.name ?? custom;
    remove.disabled = !found?.user;
  }
  list();
  effect.subscribe((values) => {
    const found = findMatchingPreset(prefs, owner, values, lastChosen);
    if (found?.name !== matching?.name) list(found);
  });
  return { select, save, remove };
}
