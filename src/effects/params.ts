/**
 * The parameters of effects: their types, ranges, units and place in the dialog. The builders fill in the usual fields,
 * and their last argument sets any others.
 */

/** A point of an envelope over a range: `t` is the relative time from 0 to 1, `v` the value. */
export interface RangePoint {
  readonly t: number;
  readonly v: number;
}

/** A point of a curve over frequency. */
export interface CurvePoint {
  /** Hz. */
  readonly f: number;
  readonly g: number;
}

/** A point of a transfer curve: input and output level, in dB. */
export interface TransferPoint {
  readonly x: number;
  readonly y: number;
}

/** The values of any effect by parameter id. `ValuesOf` has the exact type for known parameters. */
export type EffectValues = Readonly<Record<string, unknown>>;

/** The parameter ids of a type of values. */
export type ParamId<Values> = keyof Values & string;

interface ParamFields {
  readonly label: string;
  /** The group of the control, and its column in the table of a layout. */
  readonly section?: string;
  /** A short label for vertical sliders. */
  readonly short?: string;
  /** Sorts the controls of a section, by default 0. Equal ones keep their order. */
  readonly order?: number;
  /** Excluded from the form, but part of the values and of the kernel's parameters. */
  readonly hidden?: boolean;
  /** Set by `defineEffect`, whose conditions have typed values. */
  enabledIf?(values: EffectValues): boolean;
  readonly description?: string;
  /** Labels for the two ends of a slider. */
  readonly ends?: readonly [string, string];
  readonly control?: 'radio' | 'select';
}

interface Param<Id extends string, Type extends string, Value> extends ParamFields {
  readonly id: Id;
  readonly type: Type;
  readonly default: Value;
}

export interface NumberParam<Id extends string = string> extends Param<Id, 'number', number> {
  readonly min: number;
  readonly max: number;
  /** Values are `min` plus multiples of this, rounded to its number of decimals. */
  readonly step: number;
  /** Such as "dB" or "Hz". Empty: none. */
  readonly unit: string;
  readonly scale: 'linear' | 'log';
}

export interface BoolParam<Id extends string = string> extends Param<Id, 'bool', boolean> {}

export interface ParamOption {
  readonly value: number | string;
  readonly label: string;
}

export interface ChoiceParam<Id extends string = string, Value extends number | string = number | string>
  extends Param<Id, 'choice', Value> {
  readonly options: readonly ParamOption[];
}

export interface TextParam<Id extends string = string> extends Param<Id, 'text', string> {}

interface ValueRange {
  readonly min?: number;
  readonly max?: number;
  readonly unit?: string;
}

export interface EnvelopeParam<Id extends string = string>
  extends Param<Id, 'envelope', readonly RangePoint[]>,
    ValueRange {
  /** The change of a point's value per arrow key. Default: 1 % of the range. */
  readonly step?: number;
}

export interface CurveParam<Id extends string = string>
  extends Param<Id, 'curve', readonly CurvePoint[]>,
    ValueRange {}

export interface TransferParam<Id extends string = string>
  extends Param<Id, 'transfer', readonly TransferPoint[]>,
    ValueRange {
  /** Whether a curve that begins above `min` is extended down to it with the same gain. */
  readonly extendEnds?: boolean;
}

export type EffectParam<Id extends string = string> =
  | NumberParam<Id>
  | BoolParam<Id>
  | ChoiceParam<Id>
  | TextParam<Id>
  | EnvelopeParam<Id>
  | CurveParam<Id>
  | TransferParam<Id>;

/** The complete values of an effect with these parameters. */
export type ValuesOf<Params extends readonly EffectParam[]> = {
  readonly [Each in Params[number] as Each['id']]: Each['default'];
};

type Extra<Of extends EffectParam> = Partial<Omit<Of, 'id' | 'type' | 'enabledIf'>>;

export function numberParam<const Id extends string>(
  id: Id,
  label: string,
  min: number,
  max: number,
  value: number,
  unit = '',
  extra: Extra<NumberParam> = {},
): NumberParam<Id> {
  const step = stepFor(max - min);
  return { id, label, type: 'number', min, max, step, default: value, unit, scale: 'linear', ...extra };
}

export function decibelParam<const Id extends string>(
  id: Id,
  label: string,
  min: number,
  max: number,
  value: number,
  extra: Extra<NumberParam> = {},
): NumberParam<Id> {
  return numberParam(id, label, min, max, value, 'dB', { step: 0.1, ...extra });
}

export function frequencyParam<const Id extends string>(
  id: Id,
  label: string,
  min: number,
  max: number,
  value: number,
  extra: Extra<NumberParam> = {},
): NumberParam<Id> {
  return numberParam(id, label, min, max, value, 'Hz', { step: 1, scale: 'log', ...extra });
}

/** A time in milliseconds. Ranges of two decades or more get a logarithmic scale. */
export function timeParam<const Id extends string>(
  id: Id,
  label: string,
  min: number,
  max: number,
  value: number,
  extra: Extra<NumberParam> = {},
): NumberParam<Id> {
  const step = max - min > 100 ? 1 : 0.1;
  const scale = min > 0 && max / min >= 100 ? 'log' : 'linear';
  return numberParam(id, label, min, max, value, 'ms', { step, scale, ...extra });
}

/** The ratio of a compressor or expander. */
export function ratioParam<const Id extends string>(
  id: Id,
  label: string,
  value: number,
  extra: Extra<NumberParam> = {},
): NumberParam<Id> {
  return numberParam(id, label, 1, 30, value, ':1', { step: 0.1, ...extra });
}

/** The Q factor of a filter, on a logarithmic scale. */
export function qParam<const Id extends string>(
  id: Id,
  label: string,
  min: number,
  max: number,
  value: number,
  extra: Extra<NumberParam> = {},
): NumberParam<Id> {
  return numberParam(id, label, min, max, value, '', { step: 0.01, scale: 'log', ...extra });
}

export function percentParam<const Id extends string>(
  id: Id,
  label: string,
  value: number,
  extra: Extra<NumberParam> = {},
): NumberParam<Id> {
  const { min = 0, max = 100 } = extra;
  return numberParam(id, label, min, max, value, '%', { step: 1, ...extra });
}

export function boolParam<const Id extends string>(
  id: Id,
  label: string,
  value = false,
  extra: Extra<BoolParam> = {},
): BoolParam<Id> {
  return { id, label, type: 'bool', default: value, ...extra };
}

type ChoiceValue<Option> = Option extends { readonly value: infer Value extends number | string }
  ? Value
  : number;

/** A choice between options. Options that are plain texts have their index as value. */
export function choiceParam<const Id extends string, const Options extends readonly (string | ParamOption)[]>(
  id: Id,
  label: string,
  options: Options,
  value = 0 as ChoiceValue<Options[number]>,
  extra: Extra<ChoiceParam> = {},
): ChoiceParam<Id, ChoiceValue<Options[number]>> {
  const listed = options.map((option, index) =>
    typeof option === 'string' ? { value: index, label: option } : option,
  );
  return { id, label, type: 'choice', options: listed, ...extra, default: value };
}

/** The FFT size. The value is the size itself. */
export function sizeParam<const Id extends string>(
  id: Id,
  label: string,
  sizes: readonly number[],
  value: number,
  extra: Extra<ChoiceParam> = {},
): ChoiceParam<Id, number> {
  const options = sizes.map((size) => ({ value: size, label: `${size}` }));
  return choiceParam(id, label, options, value, extra);
}

/** Creates an envelope from pairs of a relative time, 0 to 1, and a value. */
export function envelope(...points: readonly (readonly [number, number])[]): RangePoint[] {
  return points.map(([t, v]) => ({ t, v }));
}

export function envelopeParam<const Id extends string>(
  id: Id,
  label: string,
  min: number,
  max: number,
  value: readonly RangePoint[],
  unit: string,
  extra: Extra<EnvelopeParam> = {},
): EnvelopeParam<Id> {
  return { id, label, type: 'envelope', min, max, default: value, unit, ...extra };
}

/** Creates a curve from pairs of a frequency in Hz and a value. */
export function curve(...points: readonly (readonly [number, number])[]): CurvePoint[] {
  return points.map(([f, g]) => ({ f, g }));
}

export function curveParam<const Id extends string>(
  id: Id,
  label: string,
  min: number,
  max: number,
  value: readonly CurvePoint[],
  unit: string,
  extra: Extra<CurveParam> = {},
): CurveParam<Id> {
  return { id, label, type: 'curve', min, max, default: value, unit, ...extra };
}

/** Creates a transfer curve from pairs of an input and an output level, in dB. */
export function transfer(...points: readonly (readonly [number, number])[]): TransferPoint[] {
  return points.map(([x, y]) => ({ x, y }));
}

/** A transfer curve. Hidden in the form, since such effects have their own editor for it. */
export function transferParam<const Id extends string>(
  id: Id,
  label: string,
  min: number,
  value: readonly TransferPoint[],
  extra: Extra<TransferParam> = {},
): TransferParam<Id> {
  return { id, label, type: 'transfer', min, max: 0, default: value, unit: 'dB', hidden: true, ...extra };
}

/** Puts parameters into a section. */
export function inSection<const Params extends readonly EffectParam[]>(
  section: string,
  params: Params,
): Params {
  return params.map((param) => ({ ...param, section })) as unknown as Params;
}

type Prefixed<Prefix extends string, Each> = Each extends EffectParam
  ? Omit<Each, 'id'> & { readonly id: `${Prefix}${Capitalize<Each['id']>}` }
  : never;

/** Copies parameters for another section, with a prefix for their ids: "hp" and "freq" give "hpFreq". */
export function sectionParams<const Prefix extends string, const Params extends readonly EffectParam[]>(
  section: string,
  prefix: Prefix,
  params: Params,
): { readonly [Index in keyof Params]: Prefixed<Prefix, Params[Index]> } {
  const rename = (id: string) => prefix + id[0].toUpperCase() + id.slice(1);
  return params.map((param) => ({ ...param, section, id: rename(param.id) })) as never;
}

/** Divides the range into about a thousand steps of 1, 2 or 5 times a power of ten. */
function stepFor(span: number): number {
  const raw = span / 1000;
  if (!(raw > 0)) return 1;
  const power = 10 ** Math.floor(Math.log10(raw));
  const share = raw / power;
  const factor = share < 1.5 ? 1 : share < 3.5 ? 2 : share < 7.5 ? 5 : 10;
  return Number((factor * power).toPrecision(3));
}
