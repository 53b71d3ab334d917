import type { App } from '../core/app';
import type { MenuItem } from '../core/ui/menu-items';
import { trackColors } from '../session/records';

const names = [
  ...['Green', 'Blue', 'Amber', 'Red', 'Violet', 'Cyan'],
  ...['Pink', 'Lime', 'Orange', 'Indigo', 'Olive', 'Slate'],
];

/** The colours of tracks and clips with their names. */
export const namedColors = trackColors.map((color, index) => [color, names[index]] as const);

/** Lets the user choose a colour or, with `withDefault`, that of the clip's track, which is null. */
export function openColorMenu(
  app: App,
  current: string | null,
  choose: (color: string | null) => void,
  { withDefault = false } = {},
): void {
  const item = (color: string | null, label: string): MenuItem => ({
    type: 'cmd',
    label,
    checked: color === current,
    run: () => choose(color),
  });
  const colors = namedColors.map(([color, name]) => item(color, name));
  const { left, top } = app.focusTarget()?.getBoundingClientRect() ?? { left: 200, top: 200 };
  const items: MenuItem[] = withDefault ? [item(null, 'Track Color'), { type: 'sep' }, ...colors] : colors;
  app.openMenu(items, { x: left + 40, y: top + 40, label: 'Color' });
}
