import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import { openNameEntry } from '../../core/ui/name-entry';
import { buildPopoverButton } from '../../core/ui/popover';
import { announce } from '../../core/ui/toast';
import type { EffectDefinition } from '../../effects/definition';
import { isRealtime } from '../../effects/registry';
import type {} from '../favorites/service';
import { createChannelMap } from './channel-map';
import type { EditedEffect } from './edited-effect';
import type { LivePreview } from './live-preview';
import { createPresetList } from './preset-list';
import './presets-bar.css';

/** The bar above an effect's controls, with its presets, its channel map and a description. */
export function createPresetsBar(effect: EditedEffect, preview: LivePreview): HTMLElement {
  const { app, def } = effect;
  const entry = buildElement('div.entry', { hidden: true });
  const { select, save, remove } = createPresetList(effect, entry);
  const { favorites } = app;
  const favorite =
    favorites &&
    !def.measureOnly &&
    buildIconButton('star', 'Save settings as a favorite', {
      onclick: () =>
        openNameEntry(entry, {
          label: 'Favorite name:',
          value: def.name,
          returnFocus: favorite as HTMLElement,
          onSave(typed) {
            const name = typed.trim() ? typed : def.name;
            favorites.addEffect(name, def.id, effect.values);
            announce(`Favorite ${name} saved`);
          },
        }),
    });

  const { route } = preview;
  const map = buildPopoverButton(
    'channel-map',
    'Channel map',
    route ? createChannelMap(route, (next) => (preview.route = next)) : buildElement('p'),
    {
      disabled: !route,
      title: route
        ? 'Channel map: choose the channels the effect reads and writes'
        : 'Channel routing is available for stereo files from the Effects menu',
    },
  );
  const about = buildPopoverButton('info', 'About this effect', describe(def));
  return buildElement(
    'div.presets-bar',
    buildElement('span', { 'aria-hidden': 'true' }, 'Presets:'),
    select,
    save,
    remove,
    favorite && [buildElement('span.separator'), favorite],
    buildElement('span.spacer'),
    map.button,
    map.popover,
    about.button,
    about.popover,
    entry,
  );
}

function describe(def: EffectDefinition): HTMLElement {
  // Sessions have no noise prints.
  const places = def.needsNoisePrint
    ? 'in the Effects Rack of audio files'
    : 'in the Effects Rack and on tracks';
  return buildElement(
    'div.about-effect',
    def.about && buildElement('p', def.about),
    buildElement(
      'p.faint',
      isRealtime(def)
        ? `Plays live while you preview it. It also works ${places}.`
        : 'Processes the selection when you apply it. It cannot be previewed live.',
    ),
    buildElement(
      'ul',
      buildElement('li', 'Drag a blue value sideways, or click it to type one with its unit: 2k, 150 ms.'),
      buildElement('li', 'Arrow keys move a slider or value that has the focus, with Shift further.'),
      buildElement('li', 'A double-click brings back the default.'),
    ),
  );
}
