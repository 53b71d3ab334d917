import { nameEnd } from '../file-names';
import { buildElement } from './element';
import './long-name.css';

/**
 * A name whose middle goes where room is short, beside an icon in a row. What holds it has the whole name as its
 * `aria-label`, or it would be read as two.
 */
export function buildLongName(name: string): HTMLElement {
  const end = nameEnd(name);
  const beginning = name.slice(0, name.length - end.length);
  return buildElement('bdi.long-name', buildElement('span', beginning), end && buildElement('span', end));
}
