import { isSession } from '../../core/session';
import { buildElement } from '../../core/ui/element';
import type { PropertySectionProvider } from '../../panels/property-sections';
import { clipSection } from './clip';
import { sessionSections } from './session';
import { trackSection } from './track';

/** The sections of the Properties panel for sessions. Built anew after each change. */
export const sessionPropertiesSection: PropertySectionProvider = (app, document) => {
  if (!isSession(document)) return null;
  const el = buildElement(
    'div.session-properties',
    clipSection(app, document),
    trackSection(app, document),
    ...sessionSections(app, document),
  );
  keepFocus(el);
  return el;
};

/** Restores the focus to a control that was just replaced along with its section, such as a clicked check box. */
function keepFocus(el: HTMLElement): void {
  const { property } = (document.activeElement as HTMLElement | null)?.dataset ?? {};
  if (!property) return;
  const same = [...el.querySelectorAll<HTMLElement>('[data-property]')].find(
    ({ dataset }) => dataset.property === property,
  );
  queueMicrotask(() => same?.focus({ preventScroll: true }));
}
