import type { App } from '../core/app';
import type { AppDocument } from '../core/documents/document';
import { buildElement } from '../core/ui/element';
import { createIcon } from '../core/ui/icons';
import './property-sections.css';

/**
 * Shows something of a document in the Properties panel, or nothing. What it returns holds one or more
 * sections like those that `buildPropertySection` makes.
 */
export type PropertySectionProvider = (app: App, document: AppDocument) => HTMLElement | null | undefined;

/** What features have added at start-up. The Properties panel shows it before its own section. */
export const propertySections = new Set<PropertySectionProvider>();

/** A heading and, below it, what there is to know in rows of a label and a value. */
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
        buildElement('span.prop-value', value),
      ),
    ),
  );
}

/** Gives each section in the container a heading that folds it. `collapsed` holds titles and is kept in step. */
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
