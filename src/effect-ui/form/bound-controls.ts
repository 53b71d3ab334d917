import type { EffectDialogContext } from '../editor';

export interface ParamControlsOptions {
  className?: string;
  /** Labels in place of the parameters' own, by id. */
  labels?: Readonly<Record<string, string>>;
}

/** A form of just these parameters, in this order, hidden ones too. It follows the dialog's values. */
export function paramControls(
  context: EffectDialogContext,
  ids: readonly string[],
  options: ParamControlsOptions = {},
): HTMLElement {
  void [context, ids, options];
  throw new Error('Not there yet');
}
