import type { App } from '../../../core/app';
import { accentColors } from '../../../core/prefs/theme-colors';
import { buildElement } from '../../../core/ui/element';
import type { CustomControl } from '../rows';
import { buildChoiceGrid } from './choice-grid';

export function renderAccentColor({ prefs }: App): CustomControl {
  return buildChoiceGrid({
    label: 'Accent color',
    className: 'accent-colors',
    choices: accentColors.map(({ id, label, dark, light }) => ({
      value: id,
      label,
      content: buildElement('span.swatch', { style: { '--dark': dark, '--light': light } }),
    })),
    columns: 1,
    read: () => prefs.get('accentColor'),
    write: (color) => prefs.set('accentColor', color),
  });
}
