/*
 * Combines a knob, a draggable number and a visible name into one control for a numeric parameter.
 * Both inputs report through `set`, and `show` brings the stored value back to both, which keeps
 * them in step.
 */
import { blockControl } from '../../core/ui/controls/block-control';
import { createKnob } from '../../core/ui/controls/knob';
import { buildElement } from '../../core/ui/element';
import { formatParam } from '../../effects/param-text';
import type { EffectValues, NumberParam } from '../../effects/params';
import { coerceParam } from '../../effects/values';
import { type BoundControl, createParamNumber, type SetParam, scaleOf } from './param-number';

/** A knob with its number and its name below, for use in a row. */
export function createParamKnob(
  param: NumberParam,
  getValues: () => EffectValues,
  set: SetParam,
): BoundControl {
  const { id, min, max, label, short } = param;
  const change = (value: number) => set(id, value);
  // The knob turns along the scale of the parameter, so a logarithmic one gets equal turns for
  // equal ratios.
  const knob = createKnob({
    value: Number(getValues()[id]),
    min,
    max,
    step: 0.002,
    scale: scaleOf(param),
    coerce: (value) => coerceParam(param, value),
    format: (value) => formatParam(param, value),
    onInput: change,
    onChange: change,
    label,
    defaultValue: param.default,
    size: 40,
  });
  const hot = createParamNumber(param, getValues, set);
  // Hidden from screen readers, since the knob and the number already carry the label. An empty
  // short name falls through to the label, then to the id.
  const name = buildElement('span.param-name', { 'aria-hidden': 'true' }, short || label || id);
  // Created once, so that blocking and unblocking pass the same object.
  const reason = {};
  return {
    el: buildElement('div.knob-param', knob, hot, name),
    show(values) {
      knob.setValue(Number(values[id]));
      hot.setValue(Number(values[id]));
    },
    setDisabled(disabled) {
      blockControl(knob, reason, disabled);
      blockControl(hot, reason, disabled);
    },
  };
}
