/**
 * The parameters of effects: what a value may be, how it is shown, and where it stands in the dialog. The
 * builders fill in the usual; their last argument sets any further field.
 */

/** A level over a range of time: `t` runs from 0 to 1 across the range. */
export interface RangePoint {
  readonly t: number;
  readonly v: number;
}

/** A level at a frequency. */
export interface CurvePoint {
  /** Hz. */
  readonly f: number;
  readonly g: number;
}

/** What comes out for what goes in, in dB. */
export interface TransferPoint {
  readonly x: number;
  readonly y: number;
}

/** An effect's values by parameter id. Effects that know their parameters read them through `ValuesOf`. */
export type EffectValues = Readonly<Record<string, unknown>>;

/** The ids of the parameters that values belong to. */
export type ParamId<Values> = keyof Values & string;

interface ParamFields {
  readonly label: string;
  /** The group that the control stands in; also the column of a layout's table. */
  readonly section?: string;
  /** For a vertical slider. */
  readonly short?: string;
  /** Sorts within the section; equal keys keep their order. Default 0. */
  readonly order?: number;
  /** Not in the form, yet among the values and in the kernel's list. */
  readonly hidden?: boolean;
  /** Definitions list these conditions apart, where the values are known. */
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
  /** The grid that values snap to, counted from `min`; it also says how many decimals show. */
  readonly step: number;
  /** "dB", "Hz", "ms", "s", "%", ":1", "samples", "st" or none. */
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
  /** What an arrow key moves a point by. Default: a hundredth of the range. */
  readonly step?: number;
}

export interface CurveParam<Id extends string = string>
  extends Param<Id, 'curve', readonly CurvePoint[]>,
    ValueRange {}

export interface TransferParam<Id extends string = string>
  extends Param<Id, 'transfer', readonly TransferPoint[]>,
    ValueRange {
  /** Values that begin above `min` go on below with the same gain. */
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

/** In milliseconds. Ranges over two decades get a logarithmic scale. */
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

/** How strongly a compressor or an expander changes levels. */
export function ratioParam<const Id extends string>(
  id: Id,
  label: string,
  value: number,
  extra: Extra<NumberParam> = {},
): NumberParam<Id> {
  return numberParam(id, label, 1, 30, value, ':1', { step: 0.1, ...extra });
}

/** How narrow a filter is. */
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

/** An option given as a text has its place in the list for a value. */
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

/** The frames of a transform: the value is the size itself. */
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

/** Points given as pairs: a place in the range from 0 to 1 and what holds there. */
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

/** Points given as pairs: a frequency in Hz and what holds there. */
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

/** Points given as pairs: the level that comes in and the level that goes out, in dB. */
export function transfer(...points: readonly (readonly [number, number])[]): TransferPoint[] {
  return points.map(([x, y]) => ({ x, y }));
}

/** Hidden: such a curve has an editor of its own. */
export function transferParam<const Id extends string>(
  id: Id,
  label: string,
  min: number,
  value: readonly TransferPoint[],
  extra: Extra<TransferParam> = {},
): TransferParam<Id> {
  return { id, label, type: 'transfer', min, max: 0, default: value, unit: 'dB', hidden: true, ...extra };
}

/** The parameters as they are, in one section. */
export function inSection<const Params extends readonly EffectParam[]>(
  section: string,
  params: Params,
): Params {
  return params.map((param) => ({ ...param, section })) as unknown as Params;
}

type Prefixed<Prefix extends string, Each> = Each extends EffectParam
  ? Omit<Each, 'id'> & { readonly id: `${Prefix}${Capitalize<Each['id']>}` }
  : never;

/** The same parameters once more for another section: prefix "hp" and id "freq" give "hpFreq". */
export function sectionParams<const Prefix extends string, const Params extends readonly EffectParam[]>(
  section: string,
  prefix: Prefix,
  params: Params,
): { readonly [Index in keyof Params]: Prefixed<Prefix, Params[Index]> } {
  const rename = (id: string) => prefix + id[0].toUpperCase() + id.slice(1);
  return params.map((param) => ({ ...param, section, id: rename(param.id) })) as never;
}

/** About a thousand steps over the range, each 1, 2 or 5 times a power of ten. */
function stepFor(span: number): number {
  const raw = span / 1000;
  if (!(raw > 0)) return 1;
  const power = 10 ** Math.floor(Math.log10(raw));
  const share = raw / power;
  const factor = share < 1.5 ? 1 : share < 3.5 ? 2 : share < 7.5 ? 5 : 10;
  return Number((factor * power).toPrecision(3));
}
