import type { EffectDefinition } from './definition';
import type { EffectValues } from './params';
import { coerceParam } from './values';

/** Sets a parameter, and changes all parameters that are linked to it by the same amount. */
export function setLinkedValue<Values extends EffectValues>(
  { params, linked }: Pick<EffectDefinition, 'params' | 'linked'>,
  values: Values,
  id: string,
  raw: unknown,
): Values {
  const param = params.find((each) => each.id === id);
  if (!param) return values;
  const value = coerceParam(param, raw);
  const change = Number(value) - Number(values[id]);
  const ids = linked && values[linked.by] && Number.isFinite(change) ? linked.ids : [];
  if (!ids.includes(id)) return { ...values, [id]: value };
  const others = params.filter((other) => ids.includes(other.id));
  const moved = others.map((other) => [other.id, coerceParam(other, Number(values[other.id]) + change)]);
  return { ...values, ...Object.fromEntries(moved), [id]: value };
}
