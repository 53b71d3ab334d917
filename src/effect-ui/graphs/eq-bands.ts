import type { EffectDefinition } from '../../effects/definition';
import { type FilterType, normalizeFilterType, octaveSpacingQ } from '../../effects/filter-design';
import type { EffectParam, EffectValues, NumberParam } from '../../effects/params';

/** What a parameter does for its band. */
export type EqParamRole = 'freq' | 'gain' | 'q' | 'type' | 'on' | 'order';

export type EqBandIds = Readonly<Partial<Record<EqParamRole, string>>>;

/** A band of an equalizer, as its parameters name it. */
export interface EqBandModel {
  /** A number, or the beginning of a name such as "hp". */
  readonly key: string;
  readonly named: boolean;
  readonly ids: EqBandIds;
  /** Of a band that always stays at one place. */
  readonly fixed?: { readonly freq: number; readonly q: number };
}

export interface EqModel {
  readonly bands: readonly EqBandModel[];
  /** The parameter that lifts the whole curve. */
  readonly offset: string | null;
  /** Whether the bands are the fixed ones of a graphic equalizer. */
  readonly graphic: boolean;
}

/** A band with the values that it has now. */
export interface EqBandState {
  readonly key: string;
  readonly type: FilterType;
  readonly freq: number;
  readonly gain: number;
  readonly q: number;
  readonly order: number;
  readonly enabled: boolean;
  readonly ids: EqBandIds;
}

const roleNames: readonly [EqParamRole, RegExp][] = [
  ['freq', /^(?:freq|frequency|f|fc|hz|cutoff|center|centre)$/i],
  ['gain', /^(?:gain|g|level|boost|amount)$/i],
  ['q', /^(?:q|width|bw|bandwidth|res|resonance)$/i],
  ['type', /^(?:type|shape|filter|mode)$/i],
  ['on', /^(?:on|enabled|enable|active|band)$/i],
  ['order', /^(?:order|slope|poles)$/i],
];

export function eqParamRole(name: string): EqParamRole | undefined {
  return roleNames.find(([, names]) => names.test(name))?.[0];
}

/** Reads ids such as "band3Freq", "gain_2" and "hpFreq". */
export function parseEqBandId(
  id: string,
): { key: string; named: boolean; role: EqParamRole | undefined } | null {
  const numbered =
    /^(?:b|band)(?<key>\d+)[_-]?(?<name>[a-z]+)$/i.exec(id) ?? /^(?<name>[a-z]+)[_-]?(?<key>\d+)$/i.exec(id);
  const named = /^(?<key>[a-z]+)(?<name>Freq|Frequency|Gain|Q|Type|On|Enabled|Width|Order|Slope)$/.exec(id);
  const found = (numbered ?? named)?.groups;
  return found ? { key: found.key, named: !numbered, role: eqParamRole(found.name) } : null;
}

const offsetNames = /^(?:master|mastergain|output|outputgain|gain|makeup)$/i;

/** Finds the bands of an equalizer by the names of its parameters; null where it has none. */
export function detectEqBands({ params }: Pick<EffectDefinition, 'params'>): EqModel | null {
  const found = new Map<string, { key: string; named: boolean; ids: Partial<Record<EqParamRole, string>> }>();
  for (const { id } of params) {
    const parsed = parseEqBandId(id);
    if (!parsed?.role) continue;
    const { key, named, role } = parsed;
    if (!found.has(key)) found.set(key, { key, named, ids: {} });
    found.get(key)!.ids[role] ??= id;
  }
  const bands = [...found.values()].filter(({ ids }) => ids.freq);
  const used = new Set(bands.flatMap(({ ids }) => Object.values(ids)));
  const offset = params.find(
    (param) => isDecibels(param) && !used.has(param.id) && offsetNames.test(param.id),
  );
  if (bands.length > 0) return { bands, offset: offset?.id ?? null, graphic: false };

  const fixed = params.flatMap((param) => {
    if (!isDecibels(param) || param === offset) return [];
    const freq = frequencyInText(param.label) ?? frequencyInText(param.id.replace(/^\D+/, ''));
    return freq === null ? [] : [{ id: param.id, freq }];
  });
  if (fixed.length < 3) return null;
  const frequencies = fixed.map(({ freq }) => freq);
  const octaves = Math.log2(Math.max(...frequencies) / Math.min(...frequencies));
  const q = octaveSpacingQ(octaves / (fixed.length - 1));
  return {
    bands: fixed.map(({ id, freq }) => ({ key: id, named: false, ids: { gain: id }, fixed: { freq, q } })),
    offset: offset?.id ?? null,
    graphic: true,
  };
}

/** The frequency that a label such as "1.25 kHz" names; null where it names none that can be heard. */
export function frequencyInText(text: string): number | null {
  const found = /(\d+(?:\.\d+)?)\s*(k(?![a-gi-z]))?/i.exec(text);
  const frequency = found ? Number(found[1]) * (found[2] ? 1000 : 1) : 0;
  return frequency >= 10 && frequency <= 24_000 ? frequency : null;
}

export function readEqBands(
  { params }: Pick<EffectDefinition, 'params'>,
  { bands }: Pick<EqModel, 'bands'>,
  values: EffectValues,
): EqBandState[] {
  return bands.map(({ key, named, ids, fixed }) => {
    const valueIn = (role: EqParamRole) => (ids[role] === undefined ? undefined : values[ids[role]]);
    const type = params.find(({ id }) => id === ids.type);
    return {
      key,
      type: type
        ? normalizeFilterType(optionLabel(type, values[type.id]))
        : (named && eqTypeFromBandName(key)) || 'peaking',
      freq: fixed?.freq ?? Number(valueIn('freq')),
      gain: Number(valueIn('gain') ?? 0),
      q: Number(valueIn('q') ?? fixed?.q ?? Math.SQRT1_2),
      order: Number(valueIn('order')) || 1,
      enabled: Boolean(valueIn('on') ?? true),
      ids,
    };
  });
}

const bandNames: readonly [FilterType, RegExp][] = [
  ['highpass', /^(?:hp|highpass|lowcut|locut)$/],
  ['lowpass', /^(?:lp|lowpass|highcut|hicut)$/],
  ['lowshelf', /^(?:low|lowshelf|ls|bass)$/],
  ['highshelf', /^(?:high|highshelf|hs|treble)$/],
  ['notch', /notch/],
];

export function eqTypeFromBandName(name: string): FilterType | undefined {
  return bandNames.find(([, names]) => names.test(name))?.[0];
}

/** Whether the gain of such a band says anything. */
export function hasGain(type: FilterType): boolean {
  return type === 'peaking' || type === 'lowshelf' || type === 'highshelf';
}

function isDecibels(param: EffectParam): param is NumberParam {
  return param.type === 'number' && param.unit === 'dB';
}

function optionLabel(param: EffectParam, value: unknown): string {
  const options = param.type === 'choice' ? param.options : [];
  return options.find((option) => String(option.value) === String(value))?.label ?? String(value);
}
