import type { EffectParam } from '../../effects/params';

/** Parameters that stand together. Those without a section have null for a name. */
export interface ParamSection {
  readonly name: string | null;
  readonly params: readonly EffectParam[];
}

/** The parameters that can be seen, by section. Within one, `order` moves a parameter ahead or behind. */
export function groupParamSections(params: readonly EffectParam[]): ParamSection[] {
  const visible = params.filter(({ hidden, type }) => !hidden && type !== 'text' && type !== 'transfer');
  const names = new Set(visible.map(({ section = null }) => section));
  return [...names].map((name) => ({
    name,
    params: visible
      .filter(({ section = null }) => section === name)
      .toSorted((a, b) => (a.order ?? 0) - (b.order ?? 0)),
  }));
}
