import { nameEnd } from '../file-names';
import { buildElement } from './element';
import './long-name.css';

/**
 * Builds a name that is truncated in the middle if it doesn't fit, behind its track number. Its parent needs the whole
 * name as `aria-label`, since screen readers would read two parts.
 */
export function buildLongName(name: string): HTMLElement {
  // With the ellipsis after it, a track number needs two characters more.
  const number = /^\d{1,3}(?!\d)/.exec(name)?.[0].length ?? 0;
  const minLength = number && number + 2;
  const end = nameEnd(name.slice(minLength));
  const beginning = name.slice(0, name.length - end.length);
  return buildElement(
    'bdi.long-name',
    { style: { '--track-number': `${minLength}ch` } },
    buildElement('span', beginning),
    end && buildElement('span', end),
  );
}
