import { clamp } from '../../core/numbers';
import { multibandCompressor } from '../../effects/catalogue/multiband-compressor';
import type { ParamId } from '../../effects/params';

export type MultibandValues = typeof multibandCompressor.defaults;

/** The four bands by the beginning of their parameters' ids. Their colours suit both themes. */
export const multibandBandNames = [
  { key: 'band1', name: 'Low', color: '#3f7d93' },
  { key: 'band2', name: 'Low Mid', color: '#a8792e' },
  { key: 'band3', name: 'High Mid', color: '#6f8a3a' },
  { key: 'band4', name: 'High', color: '#8e4f9c' },
] as const;

/** What linked bands have in common. */
const linkedControls = ['Threshold', 'Gain', 'Ratio', 'Attack', 'Release'] as const;

/**
 * What changes with a control of a band while the bands are linked, by id: thresholds and gains of the others move as
 * far, and ratios and times by the same factor.
 */
export function linkedBandValues(
  values: MultibandValues,
  id: ParamId<MultibandValues>,
  value: number,
): ReadonlyMap<ParamId<MultibandValues>, number> {
  const control = linkedControls.find((name) => id.startsWith('band') && id.endsWith(name));
  const old = Number(values[id]);
  if (!values.linkBands || !control || !Number.isFinite(old)) return new Map([[id, value]]);
  const adds = control === 'Threshold' || control === 'Gain';
  const moved = (other: number) => (adds ? other + value - old : old > 0 ? (other * value) / old : value);
  return new Map(
    multibandBandNames.map(({ key }) => {
      const each = `${key}${control}` as const;
      const param = multibandCompressor.params.find((known) => known.id === each);
      const next = each === id ? value : moved(values[each]);
      return [each, param?.type === 'number' ? clamp(next, param.min, param.max) : next];
    }),
  );
}
