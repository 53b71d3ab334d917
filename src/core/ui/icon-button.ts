import { buildElement } from './element';
import { createIcon, type IconName } from './icons';

/** A button with only an icon. Screen readers read the label, which is also the tooltip unless `title` is set. */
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
