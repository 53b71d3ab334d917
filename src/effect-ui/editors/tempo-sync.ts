import { roundTo } from '../../core/numbers';
import { createHotNumber } from '../../core/ui/controls/hot-number';
import { buildElement } from '../../core/ui/element';
import type { EffectValues, ParamId } from '../../effects/params';
import type { EffectDialogContext } from '../editor';
import { buildParamRow, paramOf } from '../form/bound-controls';
import { formatTempo, rateToBeats, tempoContext } from './tempo';

/** Creates a field that sets a modulation rate as a period in beats. */
export function createTempoSyncField<Values extends EffectValues>(
  context: EffectDialogContext<Values>,
  id: ParamId<Values>,
): HTMLElement {
  const param = paramOf(context, id, 'number');
  const tempo = tempoContext(context);
  const beats = () => roundTo(rateToBeats(Number(context.values[id]), tempoContext(context)), 3);
  // The formula is its own inverse.
  const set = (value: number) => context.set(id, rateToBeats(value, tempoContext(context)));
  const field = createHotNumber({
    value: beats(),
    min: rateToBeats(param.max, tempo),
    max: rateToBeats(param.min, tempo),
    step: 0.001,
    label: `${param.label} in beats`,
    pixelsPerStep: 0.05,
    parts: (value) => [value.toFixed(3), 'beats'],
    editText: (value) => value.toFixed(3),
    onInput: set,
    onChange: set,
  });
  context.subscribe(() => field.setValue(beats()));
  const note = buildElement('span.note', `per sweep at ${formatTempo(tempo)}`);
  return buildParamRow('Tempo Sync', field, note);
}
