import { blockControl } from '../../core/ui/controls/block-control';
import { stepInRange } from '../../core/ui/controls/control-range';
import type { HotNumber } from '../../core/ui/controls/hot-number';
import { buildElement } from '../../core/ui/element';
import { onWheelSteps } from '../../core/ui/wheel-steps';
import { isLogScale, type ParamTicks, paramTicks } from '../../effects/param-scale';
import { formatParam } from '../../effects/param-text';
import type { EffectValues, NumberParam } from '../../effects/params';
import { type BoundControl, createParamNumber, type SetParam, scaleOf } from './param-number';
import './param-slider.css';

export interface ParamSlider {
  /** Contains the slider and its ruler. */
  readonly wrap: HTMLElement;
  readonly slider: HTMLInputElement;
  readonly hot: HotNumber;
  show(values: EffectValues): void;
  setDisabled(disabled: boolean): void;
}

/** On logarithmic scales, the slider has this many steps, which are converted to values. */
const logSliderSteps = 1000;

/** A slider with a ruler, and the number beside it. */
export function createParamSlider(
  param: NumberParam,
  getValues: () => EffectValues,
  set: SetParam,
  { vertical = false }: { vertical?: boolean } = {},
): ParamSlider {
  const { id, min, max, step, label, ends } = param;
  const scale = scaleOf(param);
  const isLogarithmic = isLogScale(param);
  const limits = isLogarithmic ? { min: 0, max: logSliderSteps, step: 1 } : { min, max, step };
  const slider = buildElement('input', { type: 'range', ...limits, 'aria-label': label });
  const sliderValue = () =>
    isLogarithmic ? scale.fromNormalized(slider.valueAsNumber / logSliderSteps) : slider.valueAsNumber;
  slider.addEventListener('input', () => set(id, sliderValue()));
  slider.addEventListener('dblclick', () => set(id, param.default));
  // If a touch turns into scrolling, the exact value from before is restored.
  let pressed = param.default;
  slider.addEventListener('pointerdown', () => {
    pressed = Number(getValues()[id]);
  });
  slider.addEventListener('pointercancel', () => set(id, pressed));
  addLongSteps(slider);
  // The wheel changes only the slider that was used last, since it should scroll over all others. Focus is not enough:
  // a dialog focuses a slider when it opens.
  let inUse = false;
  for (const use of ['pointerdown', 'input'] as const) {
    slider.addEventListener(use, () => {
      inUse = true;
    });
  }
  slider.addEventListener('blur', () => {
    inUse = false;
  });
  onWheelSteps(slider, (up) => {
    if (!inUse) return false;
    set(id, stepInRange({ step: 0.01, scale }, Number(getValues()[id]), up ? 1 : -1));
    return true;
  });

  const hot = createParamNumber(param, getValues, set);
  const wrap = buildElement(
    'div',
    { class: `param-slider ${vertical ? 'vertical' : ''}` },
    createParamRuler(param, { vertical }),
    slider,
    ends &&
      buildElement(
        'div.ends',
        { 'aria-hidden': 'true' },
        ends.map((end) => buildElement('span', end)),
      ),
  );
  const reason = {};
  const control: ParamSlider = {
    wrap,
    slider,
    hot,
    show(values) {
      const value = Number(values[id]);
      // Values are coarser than the steps. The thumb stays where it is dragged to.
      if (!isLogarithmic) slider.valueAsNumber = value;
      else if (sliderValue() !== value)
        slider.valueAsNumber = Math.round(scale.toNormalized(value) * logSliderSteps);
      slider.setAttribute('aria-valuetext', formatParam(param, value));
      hot.setValue(value);
    },
    setDisabled(disabled) {
      blockControl(slider, reason, disabled);
      blockControl(hot, reason, disabled);
    },
  };
  control.show(getValues());
  return control;
}

/** Makes Shift with an arrow key move by ten steps, as it does for numbers. Browsers move by one. */
function addLongSteps(slider: HTMLInputElement): void {
  slider.addEventListener('keydown', (event) => {
    const steps = { ArrowUp: 10, ArrowRight: 10, ArrowDown: -10, ArrowLeft: -10 }[event.key];
    if (!event.shiftKey || !steps) return;
    event.preventDefault();
    slider.stepUp(steps);
    slider.dispatchEvent(new Event('input'));
  });
}

/** The tick marks along a slider. Vertical ones have no labels. */
export function createParamRuler(param: NumberParam, { vertical = false } = {}): HTMLElement {
  const { major, minor } = paramTicks(param, { maxLabels: vertical ? 5 : 7 });
  const tick = (place: number, name: string, label?: string) =>
    buildElement('i', { class: name, style: { '--place': String(place) } }, label);
  const crowded = rulerLengths.map((length) => crowdedTicks(major, length));
  const labelled = major.map(({ x, label }, i) => {
    const names = rulerLengths.filter((_, k) => crowded[k].has(i)).map((length) => `crowded-${length}`);
    return tick(x, ['major', ...names].join(' '), vertical ? undefined : label);
  });
  return buildElement(
    'div.param-ruler',
    { 'aria-hidden': 'true' },
    minor.map((place) => tick(place, 'minor')),
    labelled,
  );
}

/** Typical lengths of rulers on phones and in dialogs, in pixels. Longer ones have space for all labels. */
const rulerLengths = [100, 130, 200];

/** The labels that would overlap the previous one at a certain length of the ruler. */
function crowdedTicks(ticks: ParamTicks['major'], length: number): Set<number> {
  const crowded = new Set<number>();
  let lastEnd = Number.NEGATIVE_INFINITY;
  for (const [i, { x, label }] of ticks.entries()) {
    const half = (label.length * 6 + 4) / 2;
    if (x * length - half < lastEnd) crowded.add(i);
    else lastEnd = x * length + half;
  }
  return crowded;
}

/** A vertical slider with its name above and its number below, for use in a row. */
export function createVerticalParamSlider(
  param: NumberParam,
  getValues: () => EffectValues,
  set: SetParam,
  { label = param.short ?? param.label }: { label?: string } = {},
): BoundControl {
  const { wrap, hot, show, setDisabled } = createParamSlider(param, getValues, set, { vertical: true });
  const name = label && buildElement('span.param-name', { 'aria-hidden': 'true' }, label);
  return { el: buildElement('div.upright-param', name, wrap, hot), show, setDisabled };
}
