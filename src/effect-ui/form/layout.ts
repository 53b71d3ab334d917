import { appendChildren, buildElement } from '../../core/ui/element';
import './layout.css';

type Content = Node | string | null | undefined | false;

/** Controls that belong together, under a heading unless it is empty. */
export function fxGroup(title: string, ...children: Content[]): HTMLElement {
  const group = buildElement(
    'div.fx-group',
    { role: 'group', 'aria-label': title || undefined },
    title ? buildElement('div.fx-group-title', title) : null,
  );
  return appendChildren(group, children);
}

/** Columns of equal width, each with its parts below one another. Where there is no room they stack. */
export function fxColumns(...columns: (Content | readonly Content[])[]): HTMLElement {
  return buildElement(
    'div.fx-columns',
    columns.map((parts) => buildElement('div.fx-column', parts)),
  );
}

/** Two parts side by side, of which one takes all the room that the other leaves: a graph and its faders. */
export function fxBeside(
  left: HTMLElement,
  right: HTMLElement,
  { wide = left }: { wide?: HTMLElement } = {},
): HTMLElement {
  wide.classList.add('wide-part');
  return buildElement('div.fx-beside', left, right);
}

/** Controls in a line. */
export function fxBar(...children: Content[]): HTMLElement {
  return buildElement('div.fx-bar', children);
}

/** Upright faders side by side. */
export function fxFaders(...faders: HTMLElement[]): HTMLElement {
  return buildElement('div.fx-faders', faders);
}
