import type { App } from '../core/app';
import type { AppDocument } from '../core/documents/document';
import { buildElement } from '../core/ui/element';
import { createIcon } from '../core/ui/icons';
import './property-sections.css';

/** Returns sections for the Properties panel, made by `buildPropertySection`, or nothing. */
export type PropertySectionProvider = (app: App, document: AppDocument) => HTMLElement | null | undefined;

/** The providers of all features. Their sections come before that of the panel itself. */
export const propertySections = new Set<PropertySectionProvider>();

/** Builds a section with a heading, and rows of a label and a value. */
export function buildPropertySection(
  title: string,
  rows: readonly (readonly [label: string, value: string | HTMLElement])[],
): HTMLElement {
  return buildElement(
    'section.prop-section',
    buildElement('h3.prop-heading', title),
    rows.map(([label, value]) =>
      buildElement(
        'div.prop-row',
        buildElement('span.prop-label', label),
        buildElement('span.prop-value', { translate: typeof value === 'string' && 'no' }, value),
      ),
    ),
  );
}

/** Makes the headings in a container collapse their sections. `collapsed` contains their titles, and is updated. */
export function makeSectionsCollapsible(
  container: HTMLElement,
  collapsed: Set<string>,
  onToggle: () => void,
): void {
  for (const section of container.querySelectorAll('.prop-section')) {
    const heading = section.querySelector(':scope > .prop-heading');
    if (!heading || heading.querySelector('.prop-toggle')) continue;
    const title = heading.textContent.trim();
    const rows = [...section.childNodes].filter((child) => child !== heading);
    const body = buildElement('div.prop-body', rows);
    const toggle = buildElement(
      'button.prop-toggle',
      {
        type: 'button',
        onclick() {
          if (!collapsed.delete(title)) collapsed.add(title);
          update();
          onToggle();
        },
      },
      createIcon('chevron-down', 12),
      title,
    );
    const update = () => {
      const open = !collapsed.has(title);
      toggle.ariaExpanded = String(open);
      body.hidden = !open;
      section.classList.toggle('collapsed', !open);
    };
    heading.replaceChildren(toggle);
    section.append(body);
    update();
  }
}
