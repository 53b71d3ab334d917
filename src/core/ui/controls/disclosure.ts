import type { Prefs } from '../../prefs';
import { buildElement } from '../element';
import './disclosure.css';

/** What few people change, folded away. With settings and a key it stays as it was left. */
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
    // The event also comes for the state that it was made in.
    if (el.open === known) return;
    known = el.open;
    if (pref) prefs?.set(pref, known);
  });
  return el;
}
