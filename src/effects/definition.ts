import type { AudioState } from '../audio/state';
import type { ChainData } from '../engine/mix/chain';
import type { NoisePrint } from './noise-print';
import type { EffectParam, EffectValues, ParamId, ValuesOf } from './params';
import type { EffectJob } from './range-job';
import type { SoundModel } from './sound-model';

/** The label of a category in menus and lists of effects. */
export type EffectGroup =
  | 'Filter and EQ'
  | 'Amplitude and Compression'
  | 'Delay and Echo'
  | 'Modulation'
  | 'Reverb'
  | 'Special'
  | 'Diagnostics'
  | 'Stereo Imagery'
  | 'Time and Pitch'
  | 'Noise Reduction / Restoration';

export interface EffectPreset<Values = EffectValues> {
  readonly name: string;
  /** Parameters that are missing get their defaults. */
  readonly values: Partial<Values>;
}

/** The document that an effect is applied to, with the data that some effects need. */
export interface EffectDocument {
  readonly sampleRate: number;
  readonly state?: AudioState;
  readonly noisePrint?: NoisePrint | null;
  readonly soundModel?: SoundModel | null;
}

export interface EffectDataContext {
  readonly doc: EffectDocument | null;
  readonly rate: number;
}

/** Shows one value of the kernel's readout: an open gate, a reduction or a level in dB. */
export interface EffectMeter {
  readonly index: number;
  readonly label: string;
  readonly kind: 'gate' | 'gr' | 'level';
  /** The lowest value shown. */
  readonly min?: number;
}

/** The parameters of one band of an equalizer. */
export interface EffectBand<Id extends string = string> {
  readonly on?: Id;
  /** A parameter, or a fixed frequency in Hz. */
  readonly freq: Id | number;
  /** If its control is disabled, the band has the gain of the first one. */
  readonly gain?: Id;
  readonly q?: Id;
  readonly slope?: Id;
  /** A letter or two, for its handle and its column. Default: its number. */
  readonly short?: string;
}

/** The layout of the parameter form. Sections are identified by their names in the parameters. */
export interface EffectLayout {
  /** A grid with a column for each band. A row shows the first of these settings that the band has. */
  readonly table?: {
    readonly label: string;
    readonly rows: readonly {
      readonly label: string;
      readonly settings: readonly Exclude<keyof EffectBand, 'short'>[];
    }[];
  };
  readonly wide?: boolean;
  /** Sections with vertical sliders, sections with knobs, and sections that are initially collapsed. */
  readonly vertical?: readonly string[];
  readonly knobs?: readonly string[];
  readonly collapsed?: readonly string[];
  /** The order of the groups. Null: the parameters without a section. */
  readonly order?: readonly (string | null)[];
  /** Groups in columns side by side, before all others. */
  readonly columns?: readonly (readonly string[])[];
  /** Meters by section, or "main", that show the kernel's readout. */
  readonly meters?: Readonly<Record<string, readonly EffectMeter[]>>;
  readonly tabs?: readonly {
    readonly label: string;
    readonly sections?: readonly (string | null)[];
    /** The tab that also holds the graph. */
    readonly editor?: boolean;
  }[];
}

/** Additional jobs of an effect that run in a thread. */
export interface EffectTasks<Values = EffectValues> {
  /** Learns a model of the unwanted sound from an example. */
  learn?(job: EffectJob<Values>): Promise<unknown>;
}

/**
 * The complete definition of an effect, for menus, dialogs, racks, presets, favorites and batches. It has only plain
 * data and pure functions, since threads import it, too.
 */
export interface EffectDefinition<Values = EffectValues, Extra = unknown> {
  readonly id: string;
  readonly name: string;
  readonly group: EffectGroup;
  /** The help text: what the effect does, and how to use its graph. */
  readonly about?: string;
  /** The DSP module's number for the kernel; null for an effect that only works on whole ranges. */
  readonly kind: number | null;
  /** In the order of the kernel's parameters. */
  readonly params: readonly EffectParam[];
  /** The default values. Their type determines that of all values. */
  readonly defaults: Values;
  readonly presets: readonly EffectPreset<Values>[];
  readonly layout?: EffectLayout;
  /** The bands of an equalizer, each with a handle on its graph. */
  readonly bands?: readonly EffectBand<ParamId<Values>>[];
  /** Parameters that change together while the switch `by` is on. */
  readonly linked?: { readonly by: ParamId<Values>; readonly ids: readonly ParamId<Values>[] };
  /** The kernel reports live values. */
  readonly readout?: boolean;
  /** An analyzer, which leaves the audio unchanged and can't be applied. */
  readonly measureOnly?: boolean;
  /** Whether the kernel can process all channels of 5.1 in one instance. */
  readonly surround?: boolean;
  readonly needsNoisePrint?: boolean;
  readonly needsSoundModel?: boolean;
  /**
   * Samples the drawn curve as the effect applies it, at `count` evenly spaced positions on the graph. Absent: the
   * points are connected by straight lines.
   */
  exactCurve?(values: Values, count: number): ArrayLike<number>;
  /** The frequency response in dB. Must match the kernel. */
  response?(values: Values, frequencies: ArrayLike<number>, rate: number): Float32Array;
  /** The static transfer curve: the output level for a steady input level, both in dB. */
  transfer?(values: Values, level: number): number;
  /** The latency of the kernel in frames. */
  latency?(values: Values, rate: number): number;
  /** The tail after the input has ended, in frames. */
  tail?(values: Values, rate: number): number;
  /**
   * The pre-roll that it needs to settle, in frames, before a clip and before a range that it is applied to. Default:
   * half a second for cut clips, none for the others.
   */
  preRoll?(values: Values, rate: number): number;
  /** The audio on each side of a range that it needs to process the range's edges, in frames. Default: none. */
  contextFrames?(values: Values, rate: number): number;
  /** Tables for the kernel, such as curves and impulse responses. */
  data?(values: Values, context: EffectDataContext): ChainData[];
  /** Returns the document's data that `run` needs as `extra`. Throws if it has not been learned yet. */
  context?(doc: EffectDocument | null): Extra;
  /** Processes a range offline in a thread. Takes precedence over the kernel. */
  run?(job: EffectJob<Values, Extra>): Promise<void>;
  readonly tasks?: EffectTasks<Values>;
}

/** Conditions under which controls are enabled, by parameter. */
type Conditions<Values> = { readonly [Id in keyof Values]?: (values: Values) => boolean };

type Definition<Params extends readonly EffectParam[], Extra> = Omit<
  EffectDefinition<ValuesOf<Params>, Extra>,
  'params' | 'presets' | 'defaults'
> & {
  readonly params: Params;
  readonly presets?: readonly EffectPreset<ValuesOf<Params>>[];
  readonly enabledIf?: Conditions<ValuesOf<Params>>;
};

/** Defines an effect. The type of its values follows from `params`, so that misspelt parameters don't compile. */
export function defineEffect<const Params extends readonly EffectParam[], Extra = unknown>({
  params,
  enabledIf = {},
  ...definition
}: Definition<Params, Extra>): EffectDefinition<ValuesOf<Params>, Extra> {
  const defaults = Object.fromEntries(params.map((param) => [param.id, param.default]));
  const conditions = new Map<string, EffectParam['enabledIf']>(Object.entries(enabledIf));
  return {
    presets: [],
    defaults: defaults as ValuesOf<Params>,
    params: params.map((param): EffectParam => {
      const condition = conditions.get(param.id);
      return condition ? { ...param, enabledIf: condition } : param;
    }),
    ...definition,
  };
}
