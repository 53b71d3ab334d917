import type { App } from '../core/app';
import type { MenuItem } from '../core/ui/menu-items';
import { trackColors } from '../session/records';

const names = [
  ...['Green', 'Blue', 'Amber', 'Red', 'Violet', 'Cyan'],
  ...['Pink', 'Lime', 'Orange', 'Indigo', 'Olive', 'Slate'],
];

/** The colours for tracks and clips, with their names. */
export const namedColors = trackColors.map((color, index) => [color, names[index]] as const);

/** Returns a menu item for each colour. */
export function colorItems(current: string | null, choose: (color: string) => void): MenuItem[] {
  return namedColors.map(([color, label]) => ({
    type: 'cmd',
    label,
    color,
    checked: color === current,
    run: () => choose(color),
  }));
}

/** Opens a menu of colours. For clips, it also offers the colour of the track, which is passed as null. */
export function openColorMenu(
  app: App,
  current: string | null,
  choose: (color: string | null) => void,
  trackColor?: string,
): void {
  const colors = colorItems(current, choose);
  const { left, top } = app.focusTarget()?.getBoundingClientRect() ?? { left: 200, top: 200 };
  const items: MenuItem[] = trackColor
    ? [
        {
          type: 'cmd',
          label: 'Track Color',
          color: trackColor,
          checked: current === null,
          run: () => choose(null),
        },
        { type: 'sep' },
        ...colors,
      ]
    : colors;
  app.openMenu(items, { x: left + 40, y: top + 40, label: 'Color' });
}
