import type { ControlScale } from '../../core/ui/controls/control-range';
import { createHotNumber, type HotNumberOptions } from '../../core/ui/controls/hot-number';
import { isLogScale, paramFromPosition, paramToPosition } from '../../effects/param-scale';
import { parseInShownUnit, splitValueUnit } from '../../effects/param-text';
import type { EffectValues, NumberParam } from '../../effects/params';
import { coerceParam } from '../../effects/values';

/** Sets a value. The owner of the values validates it. */
export type SetParam = (id: string, value: unknown) => void;

/** A control of a parameter. */
export interface BoundControl {
  readonly el: HTMLElement;
  show(values: EffectValues): void;
  setDisabled(disabled: boolean): void;
}

/** The scale of a parameter's controls. */
export function scaleOf(param: NumberParam): ControlScale {
  return {
    toNormalized: (value) => paramToPosition(param, value),
    fromNormalized: (place) => paramFromPosition(param, place),
  };
}

/** The drag distance for the whole range, in pixels. */
const linearDragPixels = 240;

/**
 * A draggable number for a parameter. Dragging follows the parameter's scale; `linear` gives every step the same
 * distance, even if the scale is logarithmic. Typed numbers are not rounded to the scale.
 */
export function createParamNumber(
  param: NumberParam,
  getValues: () => EffectValues,
  set: SetParam,
  { label = param.label, linear = false }: { label?: string; linear?: boolean } = {},
) {
  const { id, min, max, step, unit } = param;
  const dragOptions: Partial<HotNumberOptions> =
    isLogScale(param) && !linear
      ? { step: 0.0025, scale: scaleOf(param), pixelsPerStep: 0.75 }
      : { step, pixelsPerStep: Math.max(0.01, (linearDragPixels * step) / (max - min || 1)) };
  const change = (value: number) => set(id, value);
  return createHotNumber({
    value: Number(getValues()[id]),
    min,
    max,
    ...dragOptions,
    coerce: (value) => coerceParam(param, value),
    parts: (value) => splitValueUnit(param, value),
    editText(value) {
      const [number, shownUnit] = splitValueUnit(param, value);
      return shownUnit && shownUnit !== unit ? `${number} ${shownUnit}` : number;
    },
    parse: (text) => parseInShownUnit(param, Number(getValues()[id]), text),
    onInput: change,
    onChange: change,
    label,
    title: 'Drag to change, click to type, double-click to reset',
    defaultValue: param.default,
  });
}
