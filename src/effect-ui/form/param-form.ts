import type { AudioDocument } from '../../audio/audio-document';
import type { EffectDefinition, EffectLayout } from '../../effects/definition';
import type { EffectParam, EffectValues } from '../../effects/params';
import type { ReadoutListener } from '../editor';

export interface ParamForm {
  readonly el: HTMLElement;
  /**
   * Shows these values. `changed` names the parameter that was set through the form, if one was: its curve already has
   * its points.
   */
  refresh(values: EffectValues, changed?: string | null): void;
}

export interface ParamFormOptions {
  /** The audio behind envelopes. */
  doc?: AudioDocument | null;
  range?: readonly [start: number, end: number] | null;
  /** Whether curves bend smoothly through their points. */
  smooth?(values: EffectValues): boolean;
  /** Default: the effect's. */
  params?: readonly EffectParam[];
  /** The sections to show; null stands for the parameters without one. Default: all. */
  sections?: readonly (string | null)[] | null;
  /** Default: the effect's. */
  layout?: EffectLayout;
  /** Feeds the meters of the layout. */
  onReadout?(listener: ReadoutListener): unknown;
}

/**
 * The controls for an effect's parameters. It stores nothing: it reads the values through `getValues` and reports every
 * change through `set`. Whoever owns the values then calls `refresh`.
 */
export function buildParamForm(
  definition: Pick<EffectDefinition, 'params' | 'layout'>,
  getValues: () => EffectValues,
  set: (id: string, value: unknown) => void,
  options: ParamFormOptions = {},
): ParamForm {
  void [definition, getValues, set, options];
  throw new Error('Not there yet');
}
