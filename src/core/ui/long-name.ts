import { nameEnd } from '../file-names';
import { buildElement } from './element';
import './long-name.css';

/**
 * Builds a name that is truncated in the middle if it doesn't fit. Its parent needs the whole name as `aria-label`,
 * since screen readers would read two parts.
 */
export function buildLongName(name: string): HTMLElement {
  const end = nameEnd(name);
  const beginning = name.slice(0, name.length - end.length);
  return buildElement('bdi.long-name', buildElement('span', beginning), end && buildElement('span', end));
}
