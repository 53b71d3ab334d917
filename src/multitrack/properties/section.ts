import { isSession } from '../../core/session';
import { buildElement } from '../../core/ui/element';
import type { PropertySectionProvider } from '../../panels/property-sections';
import { clipSection } from './clip';
import { sessionSections } from './session';
import { trackSection } from './track';

/** What the Properties panel shows of a session. It is made anew with every change of it. */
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

/** A check box that was just clicked would lose the focus with the section that it was in. */
function keepFocus(el: HTMLElement): void {
  const { property } = (document.activeElement as HTMLElement | null)?.dataset ?? {};
  if (!property) return;
  const same = [...el.querySelectorAll<HTMLElement>('[data-property]')].find(
    ({ dataset }) => dataset.property === property,
  );
  queueMicrotask(() => same?.focus({ preventScroll: true }));
}
