import { buildElement } from '../../../core/ui/element';

/** What is the case, in two columns, with what can be done about it beside it. */
export function buildDefinitionList(
  ...facts: readonly (readonly [name: string, ...content: (Node | string)[]])[]
) {
  return buildElement(
    'dl.facts',
    facts.map(([name, ...content]) => [buildElement('dt', name), buildElement('dd', ...content)]),
  );
}
