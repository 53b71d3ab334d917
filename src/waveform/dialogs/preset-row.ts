import { promptText } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import { buildFields } from '../../core/ui/form';
import { buildIconButton } from '../../core/ui/icon-button';
import { announce } from '../../core/ui/toast';

interface Named {
  readonly name: string;
}

/** The presets of a dialog, and its access to their values. */
export interface PresetRowOptions<Preset extends Named> {
  readonly builtIn: readonly Preset[];
  /** The user's presets in the settings. */
  read(): readonly Preset[];
  store(userPresets: readonly Preset[]): void;
  /** The current values of the dialog, with a suggested name. */
  current(): Preset;
  /** Finds the preset that equals the current values. */
  find(presets: readonly Preset[]): Preset | undefined;
  choose(preset: Preset): void;
}

/**
 * Builds a selection of presets with buttons to save and delete them. Call `update` after each change in the dialog.
 */
export function buildPresetRow<Preset extends Named>(options: PresetRowOptions<Preset>) {
  const { builtIn, read, find, current, choose } = options;
  let presets: readonly Preset[] = [];
  const select = buildElement('select', {
    oninput: () => presets[select.selectedIndex] && choose(presets[select.selectedIndex]),
  });
  const store = (userPresets: readonly Preset[]) => {
    options.store(userPresets);
    update();
  };
  const without = (name: string) => read().filter((preset) => preset.name !== name);
  const save = buildIconButton('save', 'Save as Preset', {
    async onclick() {
      const preset = current();
      const typed = await promptText({
        title: 'Save Preset',
        label: 'Preset name:',
        value: preset.name,
        validate: (text) => checkName(text, builtIn),
      });
      const name = typed?.trim();
      if (!name) return;
      store([...without(name), { ...preset, name }]);
      announce(`Saved preset ${name}`);
    },
  });
  const remove = buildIconButton('trash-2', 'Delete Preset', {
    onclick: () => store(without(presets[select.selectedIndex].name)),
  });

  function update(): void {
    presets = [...builtIn, ...read()];
    const selected = find(presets);
    const labels = presets.map(({ name }, i) => (i < builtIn.length ? name : `${name} (yours)`));
    select.replaceChildren(
      ...(selected ? labels : [...labels, 'Custom']).map((label) => buildElement('option', label)),
    );
    select.selectedIndex = selected ? presets.indexOf(selected) : labels.length;
    save.disabled = selected !== undefined;
    remove.disabled = !selected || builtIn.includes(selected);
  }

  return { el: buildFields(['Presets:', select, save, remove]), update };
}

/** Validates the name of a new preset. Returns the error message, or an empty string. */
function checkName(name: string, builtIn: readonly Named[]): string {
  const wanted = name.trim().toLowerCase();
  if (!wanted) return 'Enter a name.';
  const taken = builtIn.some((preset) => preset.name.toLowerCase() === wanted);
  return taken ? 'A built-in preset has that name.' : '';
}
