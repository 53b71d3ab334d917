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

/** No preset has this name, since names are never empty. */
const custom = '';

export interface PresetList {
  readonly select: HTMLSelectElement;
  readonly save: HTMLButtonElement;
  readonly remove: HTMLButtonElement;
}

/**
 * The presets to choose from, and the buttons that save and delete them. Names are typed into `entry`. What has no
 * place in the presets of `owner`, such as where a generated sound goes, stays as it is when one is chosen.
 */
export function createPresetList(
  effect: Pick<EditedEffect, 'app' | 'def' | 'values' | 'load' | 'subscribe'>,
  entry: HTMLElement,
  owner: Adjustable = effect.def,
): PresetList {
  const { prefs } = effect.app;
  let matching: ListedPreset | undefined;
  /** Among presets that are alike, the one that was chosen or saved last. */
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
      // The button has nothing more to delete, and would take the focus with it.
      select.focus();
      announce(`Preset ${name} deleted`);
    },
  });

  /** Lists the presets anew. Values that match none are headed by an entry of their own. */
  function list(found = findMatchingPreset(prefs, owner, effect.values, lastChosen)): void {
    matching = found;
    const option = ({ name }: { name: string }) => buildElement('option', { value: name }, name);
    const [builtIn, own] = [false, true].map((user) =>
      listPresets(prefs, owner).filter((preset) => preset.user === user),
    );
    select.replaceChildren(
      ...(found ? [] : [buildElement('option', { value: custom }, '(Custom)')]),
      ...builtIn.map(option),
      ...(own.length > 0 ? [buildElement('optgroup', { label: 'Your Presets' }, own.map(option))] : []),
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
