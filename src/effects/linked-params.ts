import type { EffectDefinition } from './definition';
import type { EffectValues, NumberParam } from './params';
import { coerceParam } from './values';

/** Parameters that move together while their switch is on. */
export interface LinkGroup {
  /** The id of the switch. */
  readonly link: string;
  readonly ids: readonly string[];
}

/** A switch called "link" or "linked" links the parameters before it that are alike in unit and range. */
export function linkGroups({ params }: Pick<EffectDefinition, 'params'>): LinkGroup[] {
  return params.flatMap(({ id, type }, index) => {
    if (type !== 'bool' || !/^link(ed)?$/i.test(id)) return [];
    const before = params.slice(0, index).filter((param): param is NumberParam => param.type === 'number');
    const last = before.at(-1);
    const alike = before.filter(
      ({ unit, min, max }) => unit === last?.unit && min === last.min && max === last.max,
    );
    return alike.length > 1 ? [{ link: id, ids: alike.map((param) => param.id) }] : [];
  });
}

/** The values once a parameter was moved, with those that are linked to it moved as far. */
export function setLinkedValue<Values extends EffectValues>(
  definition: Pick<EffectDefinition, 'params'>,
  values: Values,
  id: string,
  raw: unknown,
  groups = linkGroups(definition),
): Values {
  const param = definition.params.find((each) => each.id === id);
  if (!param) return values;
  const value = coerceParam(param, raw);
  const group = groups.find(({ link, ids }) => ids.includes(id) && values[link]);
  const change = Number(value) - Number(values[id]);
  if (!group || !Number.isFinite(change)) return { ...values, [id]: value };
  const linked = definition.params.filter((other) => group.ids.includes(other.id));
  const moved = linked.map((other) => [other.id, coerceParam(other, Number(values[other.id]) + change)]);
  return { ...values, ...Object.fromEntries(moved), [id]: value };
}
