import type { AudioState } from '../audio/state';
import type { ChainData } from '../engine/mix/chain';
import type { NoisePrint } from './noise-print';
import type { EffectParam, EffectValues, ParamId, ValuesOf } from './params';
import type { EffectJob } from './range-job';
import type { SoundModel } from './sound-model';

/** Wherever effects are listed, they stand under one of these. */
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
  /** What it does not set takes the defaults. */
  readonly values: Partial<Values>;
}

/** What effects take from the document that they are used on. */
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

/** A band of an equalizer: the parameters that make it up. */
export interface EffectBand<Id extends string = string> {
  readonly on?: Id;
  /** Bands that stay where they are have their frequency here, in Hz. */
  readonly freq: Id | number;
  /** While its control is off, the band follows the gain of the first one. */
  readonly gain?: Id;
  readonly q?: Id;
  readonly slope?: Id;
  /** A letter or two, for its handle and its column. Default: its number. */
  readonly short?: string;
}

/** Where the parameter form puts its controls. Sections are named as the parameters name them. */
export interface EffectLayout {
  /** A grid with a column a band. A row shows the first of these settings that the band has. */
  readonly table?: {
    readonly label: string;
    readonly rows: readonly {
      readonly label: string;
      readonly settings: readonly Exclude<keyof EffectBand, 'short'>[];
    }[];
  };
  readonly wide?: boolean;
  /** Sections of vertical sliders, of knobs, and those that start closed. */
  readonly vertical?: readonly string[];
  readonly knobs?: readonly string[];
  readonly collapsed?: readonly string[];
  /** The order of the groups; null stands for the parameters without a section. */
  readonly order?: readonly (string | null)[];
  /** Columns of groups side by side, ahead of the other groups. */
  readonly columns?: readonly (readonly string[])[];
  /** Meters by section, or "main", fed by the kernel's readout. */
  readonly meters?: Readonly<Record<string, readonly EffectMeter[]>>;
  readonly tabs?: readonly {
    readonly label: string;
    readonly sections?: readonly (string | null)[];
    /** The tab that also holds the graph. */
    readonly editor?: boolean;
  }[];
}

/** Other work on audio in a thread. */
export interface EffectTasks<Values = EffectValues> {
  /** Finds out from an example what is to be removed. */
  learn?(job: EffectJob<Values>): Promise<unknown>;
}

/**
 * All that the program knows of an effect: menus, dialogs, racks, presets, favorites and batches read it, and
 * threads import it too. Plain data and pure functions.
 */
export interface EffectDefinition<Values = EffectValues, Extra = unknown> {
  readonly id: string;
  readonly name: string;
  readonly group: EffectGroup;
  /** Tells the user what the effect does and how its graph is used. */
  readonly about?: string;
  /** The DSP module's number for the kernel; null for an effect that only works on whole ranges. */
  readonly kind: number | null;
  /** In the order in which the kernel counts them. */
  readonly params: readonly EffectParam[];
  /** What the parameters are by themselves. From here the compiler knows which ones there are. */
  readonly defaults: Values;
  readonly presets: readonly EffectPreset<Values>[];
  readonly layout?: EffectLayout;
  /** What an equalizer's graph has handles for. */
  readonly bands?: readonly EffectBand<ParamId<Values>>[];
  /** Parameters that move together while a switch is on. */
  readonly linked?: { readonly by: ParamId<Values>; readonly ids: readonly ParamId<Values>[] };
  /** The kernel reports live values. */
  readonly readout?: boolean;
  /** Only measures: there is nothing to apply. */
  readonly measureOnly?: boolean;
  /** Runs on six channels in a chain of six. */
  readonly surround?: boolean;
  readonly needsNoisePrint?: boolean;
  readonly needsSoundModel?: boolean;
  /**
   * The drawn curve as it is heard: its values at `count` places, evenly across its graph. Default: lines through its
   * points.
   */
  exactCurve?(values: Values, count: number): ArrayLike<number>;
  /** What the effect does to the level at each frequency, in dB. The kernel does what this says. */
  response?(values: Values, frequencies: ArrayLike<number>, rate: number): Float32Array;
  /** The level that comes out for a steady level that goes in, in dB. */
  transfer?(values: Values, level: number): number;
  /** Frames by which the kernel delays its output. */
  latency?(values: Values, rate: number): number;
  /** Frames that it goes on sounding after its input ends. */
  tail?(values: Values, rate: number): number;
  /**
   * The pre-roll that it needs to settle, in frames, before a range that it is applied to or a clip that was cut. Default:
   * none for ranges, half a second for clips.
   */
  preRoll?(values: Values, rate: number): number;
  /** Tables that the kernel needs beside its parameters. */
  data?(values: Values, context: EffectDataContext): ChainData[];
  /** Takes what `run` needs from the document. Fails where that has not been learned yet. */
  context?(doc: EffectDocument | null): Extra;
  /** Computes the range in a thread of its own, in place of the kernel where there is one. */
  run?(job: EffectJob<Values, Extra>): Promise<void>;
  readonly tasks?: EffectTasks<Values>;
}

/** The parameters whose controls count only under a condition. */
type Conditions<Values> = { readonly [Id in keyof Values]?: (values: Values) => boolean };

type Definition<Params extends readonly EffectParam[], Extra> = Omit<
  EffectDefinition<ValuesOf<Params>, Extra>,
  'params' | 'presets' | 'defaults'
> & {
  readonly params: Params;
  readonly presets?: readonly EffectPreset<ValuesOf<Params>>[];
  readonly enabledIf?: Conditions<ValuesOf<Params>>;
};

/** All that uses the effect knows its parameters: a misspelt one does not compile. */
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
