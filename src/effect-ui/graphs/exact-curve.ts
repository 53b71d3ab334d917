import type { EffectValues } from '../../effects/params';
import type { EffectDialogContext } from '../editor';
import type { EnvelopeEditorOptions } from './envelope-editor';

/** Draws an effect's curve by the formula that its sound follows, where that is not lines through the points. */
export function exactCurve<Values>(context: EffectDialogContext<Values>): EnvelopeEditorOptions['render'] {
  const { def } = context;
  return def.exactCurve && ((_, count) => def.exactCurve!(context.values as EffectValues, count));
}
