import { buildElement } from './element';
import { buildIconButton } from './icon-button';
import type { IconName } from './icons';
import './popover.css';

export interface PopoverButton {
  readonly button: HTMLButtonElement;
  /** Insert it after the button, so that the Tab key leads into it. */
  readonly popover: HTMLElement;
}

/** An icon button that toggles a popover below itself. A click elsewhere closes it. */
export function buildPopoverButton(
  icon: IconName,
  label: string,
  content: Node,
  properties: { title?: string; disabled?: boolean } = {},
): PopoverButton {
  const popover = buildElement(
    'div.popover',
    { popover: 'auto', role: 'group', 'aria-label': label, dataset: { ownEnter: '' } },
    content,
  );
  const button = buildIconButton(icon, label, { 'aria-expanded': 'false', ...properties });
  button.popoverTargetElement = popover;
  popover.addEventListener('beforetoggle', ({ newState }) => {
    button.ariaExpanded = String(newState === 'open');
  });
  popover.addEventListener('toggle', ({ newState }) => {
    if (newState === 'open') placeBelow(popover, button);
  });
  return { button, popover };
}

function placeBelow(popover: HTMLElement, button: HTMLElement): void {
  const { right, bottom } = button.getBoundingClientRect();
  const { offsetWidth: width, offsetHeight: height } = popover;
  const gap = 4;
  const clamp = (place: number, room: number) => Math.max(gap, Math.min(place, room - gap));
  popover.style.left = `${clamp(right - width, innerWidth - width)}px`;
  popover.style.top = `${clamp(bottom + gap, innerHeight - height)}px`;
}
