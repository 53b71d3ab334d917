import { clamp } from '../../core/numbers';
import { multibandCompressor } from '../../effects/catalogue/multiband-compressor';
import type { ParamId } from '../../effects/params';

export type MultibandValues = typeof multibandCompressor.defaults;

/** The four bands with the prefix of their parameter ids. The colours suit both themes. */
export const multibandBandNames = [
  { key: 'band1', name: 'Low', color: '#3f7d93' },
  { key: 'band2', name: 'Low Mid', color: '#a8792e' },
  { key: 'band3', name: 'High Mid', color: '#6f8a3a' },
  { key: 'band4', name: 'High', color: '#8e4f9c' },
] as const;

type MultibandKey = (typeof multibandBandNames)[number]['key'];

/** The controls of each band, as suffixes of their parameter ids. */
export const multibandControls = ['Threshold', 'Gain', 'Ratio', 'Attack', 'Release'] as const;

type MultibandControl = (typeof multibandControls)[number];

/**
 * Returns the values that change with a control of a band, by parameter id. If the bands are linked, thresholds and
 * gains of the others change by the same difference, and ratios and times by the same factor.
 */
export function linkedBandValues(
  values: MultibandValues,
  band: MultibandKey,
  control: MultibandControl,
  value: number,
): ReadonlyMap<ParamId<MultibandValues>, number> {
  const id = `${band}${control}` as const;
  if (!values.linkBands) return new Map([[id, value]]);
  const old = values[id];
  const isDifference = control === 'Threshold' || control === 'Gain';
  const linkedValue = (other: number) =>
    isDifference ? other + value - old : old > 0 ? (other * value) / old : value;
  return new Map(
    multibandBandNames.map(({ key }) => {
      const each = `${key}${control}` as const;
      const param = multibandCompressor.params.find((candidate) => candidate.id === each);
      const next = each === id ? value : linkedValue(values[each]);
      return [each, param?.type === 'number' ? clamp(next, param.min, param.max) : next];
    }),
  );
}
