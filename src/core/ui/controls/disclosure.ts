import type { Prefs } from '../../prefs';
import { buildElement } from '../element';
import './disclosure.css';

/** A collapsible section for rarely used controls. With `prefs` and `key`, its state is stored. */
export function createDisclosure(
  title: string,
  body: Node,
  { open = false, prefs, key }: { open?: boolean; prefs?: Prefs; key?: string } = {},
): HTMLDetailsElement {
  const pref = key && (`fxDisclosure.${key}` as const);
  const stored = pref && prefs?.get(pref);
  const el = buildElement(
    'details.disclosure',
    { open: typeof stored === 'boolean' ? stored : open },
    buildElement('summary', title),
    buildElement('div.disclosed', body),
  );
  let known = el.open;
  el.addEventListener('toggle', () => {
    // The event is also sent for the initial state.
    if (el.open === known) return;
    known = el.open;
    if (pref) prefs?.set(pref, known);
  });
  return el;
}
