import { appendChildren, buildElement } from '../../core/ui/element';
import './fx-group.css';

type Content = Node | string | null | undefined | false;

/** Controls that belong together, under a heading unless it is empty. */
export function fxGroup(title: string, ...children: Content[]): HTMLElement {
  const heading = title && buildElement('div.fx-group-title', title);
  const group = buildElement(
    'div.fx-group',
    { role: 'group', 'aria-label': title || undefined },
    heading || null,
  );
  return appendChildren(group, children);
}
