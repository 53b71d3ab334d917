import type { ControlScale } from '../../core/ui/controls/control-range';
import { createHotNumber, type HotNumberOptions } from '../../core/ui/controls/hot-number';
import { isLogScale, paramFromPosition, paramToPosition } from '../../effects/param-scale';
import { parseInShownUnit, splitValueUnit } from '../../effects/param-text';
import type { EffectValues, NumberParam } from '../../effects/params';
import { coerceParam } from '../../effects/values';

/** Sets one of an effect's values. Whoever owns them makes it valid. */
export type SetParam = (id: string, value: unknown) => void;

/** A control for one parameter, or for what is shown of it. */
export interface BoundControl {
  readonly el: HTMLElement;
  show(values: EffectValues): void;
  setDisabled(disabled: boolean): void;
}

/** The scale that controls of a parameter travel along. */
export function scaleOf(param: NumberParam): ControlScale {
  return {
    toNormalized: (value) => paramToPosition(param, value),
    fromNormalized: (place) => paramFromPosition(param, place),
  };
}

/** How far a drag goes over the whole range, in pixels. */
const linearDragPixels = 240;

/**
 * A hot number that sets a parameter. Dragging it follows the parameter's scale; `linear` gives every step the same way
 * to go, also where the scale is logarithmic. What is typed is set as it was typed.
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
