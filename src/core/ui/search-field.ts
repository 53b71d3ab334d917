import { buildElement } from './element';
import { createIcon } from './icons';

/** A search field that filters a list. `label` says what is searched. */
export function buildSearchField(label: string, onInput: () => void) {
  const input = buildElement('input', {
    type: 'search',
    placeholder: label,
    'aria-label': label,
    oninput: () => onInput(),
  });
  return { el: buildElement('label.search-field', createIcon('search'), input), input };
}
