import { type ConversionTarget, sampleTypeText } from '../../audio/sample-type';
import type { App } from '../../core/app';
import { promptText } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import { buildFields } from '../../core/ui/form';
import { buildIconButton } from '../../core/ui/icon-button';
import { announce } from '../../core/ui/toast';
import {
  builtInPresets,
  checkPresetName,
  findPreset,
  readPresets,
  type SampleTypePreset,
} from '../sample-type-presets';
import type { SampleTypeChoice } from './sample-type';

/** The choice of presets with its buttons. `current` tells what is set now, `choose` shows a preset. */
export function buildPresetRow(
  app: App,
  own: ConversionTarget,
  current: () => SampleTypeChoice,
  choose: (preset: SampleTypePreset) => void,
) {
  const readOwnPresets = () => readPresets(app.prefs.get('convertPresets'));
  const storePresets = (presets: readonly SampleTypePreset[]) => {
    app.prefs.set('convertPresets', presets);
    update();
  };

  let presets: readonly SampleTypePreset[] = [];
  const select = buildElement('select', {
    oninput: () => presets[select.selectedIndex] && choose(presets[select.selectedIndex]),
  });
  const save = buildIconButton('save', 'Save as Preset', {
    async onclick() {
      const { rate, channels, bits, dither, quality, filter } = current();
      const answer = await promptText({
        title: 'Save Preset',
        label: 'Preset name:',
        value: sampleTypeText({ rate, channels, bits }),
        validate: checkPresetName,
      });
      if (answer === null) return;
      const name = answer.trim();
      const others = readOwnPresets().filter((preset) => preset.name !== name);
      storePresets([...others, { name, rate, channels, bits, dither, quality, filter }]);
      announce(`Saved preset ${name}`);
    },
  });
  const remove = buildIconButton('trash-2', 'Delete Preset', {
    onclick: () =>
      storePresets(readOwnPresets().filter(({ name }) => name !== presets[select.selectedIndex].name)),
  });

  function update(): void {
    const ownPresets = readOwnPresets();
    presets = [...builtInPresets, ...ownPresets];
    const selected = findPreset(presets, current(), own);
    const labels = presets.map(({ name }, i) => (i < builtInPresets.length ? name : `${name} (yours)`));
    select.replaceChildren(
      ...(selected ? labels : [...labels, 'Custom']).map((label) => buildElement('option', label)),
    );
    select.selectedIndex = selected ? presets.indexOf(selected) : labels.length;
    save.disabled = selected !== undefined;
    remove.disabled = !selected || !ownPresets.includes(selected);
  }

  return { el: buildFields(['Presets:', select, save, remove]), update };
}
