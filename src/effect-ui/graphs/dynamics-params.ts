import type { EffectDefinition } from '../../effects/definition';

/** What a parameter does to the level of a sound. */
export type DynamicsRole = 'threshold' | 'ratio' | 'knee' | 'makeup' | 'boost' | 'ceiling';

export type DynamicsParamIds = Readonly<Partial<Record<DynamicsRole, string>>>;

/** How levels are changed. All but the ratio are in dB. */
export type DynamicsSettings = Readonly<Partial<Record<DynamicsRole, number>>>;

const roleNames: Readonly<Record<DynamicsRole, RegExp>> = {
  threshold: /thresh/i,
  ratio: /ratio/i,
  knee: /knee/i,
  makeup: /makeup|^output|outputgain|^gain$/i,
  boost: /boost|^input|inputgain/i,
  ceiling: /ceiling|maxamp|maximum|^limit/i,
};

/**
 * Finds by their names the parameters that shape levels; null where an effect has neither threshold nor ceiling. In an
 * effect of several stages, the one that is plainly called "threshold" counts before "gateThreshold".
 */
export function findDynamicsParams({ params }: Pick<EffectDefinition, 'params'>): DynamicsParamIds | null {
  const numbers = params.filter(({ type }) => type === 'number').map(({ id }) => id);
  const ids = Object.fromEntries(
    Object.entries(roleNames).flatMap(([role, names]) => {
      const id = numbers.find((each) => each === role) ?? numbers.find((each) => names.test(each));
      return id ? [[role, id]] : [];
    }),
  ) as DynamicsParamIds;
  return ids.threshold || ids.ceiling ? ids : null;
}

/** The level that comes out for one that goes in, once the sound is steady. */
export function dynamicsTransferLevel(
  input: number,
  { threshold = 0, ratio = 1, knee = 0, makeup = 0, boost = 0, ceiling = Infinity }: DynamicsSettings,
): number {
  const level = input + boost;
  const over = level - threshold;
  const slope = 1 / Math.max(1, ratio);
  const bend = knee > 0 && Math.abs(over) <= knee / 2;
  const changed = bend
    ? level + ((slope - 1) * (over + knee / 2) ** 2) / (2 * knee)
    : over > 0
      ? threshold + over * slope
      : level;
  return Math.min(changed + makeup, ceiling);
}
