import type { EffectValues } from '../../effects/params';
import type { EffectDialogContext } from '../editor';
import type { EnvelopeEditorOptions } from './envelope-editor';

/** Returns a `render` function for effects whose curve is not interpolated linearly. */
export function exactCurve<Values>(context: EffectDialogContext<Values>): EnvelopeEditorOptions['render'] {
  const { def } = context;
  return def.exactCurve && ((_, count) => def.exactCurve!(context.values as EffectValues, count));
}
