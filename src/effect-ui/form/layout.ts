import { appendChildren, buildElement } from '../../core/ui/element';
import './layout.css';

type Content = Node | string | null | undefined | false;

/** A group of controls, with a heading unless `title` is empty. */
export function fxGroup(title: string, ...children: Content[]): HTMLElement {
  const group = buildElement(
    'div.fx-group',
    { role: 'group', 'aria-label': title || undefined },
    title ? buildElement('div.fx-group-title', title) : null,
  );
  return appendChildren(group, children);
}

/** Columns of equal width. In narrow dialogs they are stacked. */
export function fxColumns(...columns: (Content | readonly Content[])[]): HTMLElement {
  return buildElement(
    'div.fx-columns',
    columns.map((parts) => buildElement('div.fx-column', parts)),
  );
}

/** Two parts side by side, such as a graph and its faders. `wide` takes the remaining width. */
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

/** Vertical faders side by side. */
export function fxFaders(...faders: HTMLElement[]): HTMLElement {
  return buildElement('div.fx-faders', faders);
}
