import type { EffectParam } from '../../effects/params';

/** A group of parameters. The name is null for those without a section. */
export interface ParamSection {
  readonly name: string | null;
  readonly params: readonly EffectParam[];
}

/** Groups visible parameters by section. `order` sorts them within their section. */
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
