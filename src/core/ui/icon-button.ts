import { buildElement } from './element';
import { createIcon, type IconName } from './icons';

/** A button that shows a glyph alone. The label is read out, and is the tooltip unless `title` is given. */
export function buildIconButton(
  icon: IconName,
  label: string,
  {
    size = 16,
    title = label,
    ...properties
  }: { size?: number; title?: string; [name: string]: unknown } = {},
): HTMLButtonElement {
  return buildElement(
    'button.icon-button',
    { type: 'button', 'aria-label': label, title, ...properties },
    createIcon(icon, size),
  );
}
