import { buildElement } from './element';
import { createIcon, type IconName } from './icons';

/** A push button with a text, and an icon before it if there is one. */
export function buildButton(
  content: string | HTMLElement,
  onclick: (event: MouseEvent) => unknown,
  { icon, ...properties }: { icon?: IconName; [name: string]: unknown } = {},
): HTMLButtonElement {
  return buildElement(
    'button.button',
    { type: 'button', onclick, ...properties },
    icon && createIcon(icon, 14),
    content,
  );
}
