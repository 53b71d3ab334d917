import { buildElement } from '../../../core/ui/element';

/** A definition list in two columns, with related buttons beside the values. */
export function buildDefinitionList(
  ...facts: readonly (readonly [name: string, ...content: (Node | string)[]])[]
) {
  return buildElement(
    'dl.facts',
    facts.map(([name, ...content]) => [buildElement('dt', name), buildElement('dd', ...content)]),
  );
}
