/*
 * Wraps the different controls for effect parameters in one interface, so that a form can lay out,
 * update and disable them alike. createParamControl picks the control from the parameter's type,
 * its preferred control and, for choices, its options. User edits leave through set, and values
 * changed elsewhere come back through show. Each control reads its first value from getValues when
 * it is created or passes that function on, so the values must exist by then.
 */
import type { AudioDocument } from '../../audio/audio-document';
import { blockControl } from '../../core/ui/controls/block-control';
import { createSelect } from '../../core/ui/controls/select';
import { buildElement } from '../../core/ui/element';
import { buildCheckBox } from '../../core/ui/form';
import { buildIconButton } from '../../core/ui/icon-button';
import type {
  BoolParam,
  ChoiceParam,
  CurveParam,
  EffectParam,
  EffectValues,
  EnvelopeParam,
  NumberParam,
  ParamOption,
} from '../../effects/params';
import {
  createEnvelopeEditor,
  type EnvelopeEditorOptions,
  type PointsEditor,
} from '../graphs/envelope-editor';
import { createFrequencyCurveEditor } from '../graphs/frequency-curve';
import type { SetParam } from './param-number';
import { createParamRadios } from './param-radios';
import { createParamSlider } from './param-slider';

/** The control of a parameter in a form. */
export interface ParamControl {
  /** The layout: a label and its control, a check box, or a graph of full width. */
  readonly kind: 'row' | 'bool' | 'wide';
  /**
   * In the order of the layout: a row has its label first, the other kinds have a single cell.
   */
  readonly cells: readonly HTMLElement[];
  /** `changed` is the parameter that this form has just set, if any. */
  show(values: EffectValues, changed?: string | null): void;
  setDisabled(disabled: boolean): void;
}

export interface ParamControlOptions {
  /** The audio shown behind envelopes. */
  doc?: AudioDocument | null;
  range?: readonly [start: number, end: number] | null;
  /** Interpolates curves between their points. Default: linear. */
  render?: EnvelopeEditorOptions['render'];
}

/** Creates the control for the type of a parameter. */
export function createParamControl(
  param: EffectParam,
  getValues: () => EffectValues,
  set: SetParam,
  options: ParamControlOptions = {},
): ParamControl {
  switch (param.type) {
    case 'bool':
      return checkBoxControl(param, getValues, set);
    // Both controls store the same values, so the choice between them affects only the look.
    case 'choice':
      return fitsRadios(param)
        ? radioControl(param, getValues, set)
        : selectControl(param, param.options, getValues, set);
    case 'number':
      return param.control === 'select'
        ? selectControl(param, numberOptions(param), getValues, set)
        : sliderControl(param, getValues, set);
    case 'envelope':
    case 'curve':
      return curveControl(param, getValues, set, options);
    default:
      throw new Error(`A parameter of type "${param.type}" has no control.`);
  }
}

/** Radio buttons suit a few short options. */
function fitsRadios({ control, options }: ChoiceParam): boolean {
  // An explicit preference wins, however many options there are. Otherwise three options with
  // labels of up to 14 characters get radio buttons, and a fourth option or a longer label leads
  // to a select.
  if (control) return control === 'radio';
  return options.length <= 3 && options.every(({ label }) => label.length <= 14);
}

function numberOptions({ min, max, step }: NumberParam): ParamOption[] {
  // The small addition makes up for rounding: 0.3 / 0.1 is slightly less than 3, and would lose
  // the last option. If the range is not a multiple of the step, the list ends below the maximum:
  // 0 to 1 in steps of 0.4 gives 0, 0.4 and 0.8.
  return Array.from({ length: Math.floor((max - min) / step + 1e-9) + 1 }, (_, i) => {
    // Removes the noise of binary fractions, which would show in the label and prevent a match
    // with the stored value: 3 * 0.1 becomes 0.3 again.
    const value = Number((min + i * step).toPrecision(12));
    return { value, label: String(value) };
  });
}

function sliderControl(param: NumberParam, getValues: () => EffectValues, set: SetParam): ParamControl {
  const { wrap, hot, show, setDisabled } = createParamSlider(param, getValues, set);
  const label = rowLabel(param, hot);
  return {
    kind: 'row',
    cells: [label, wrap, hot],
    show,
    setDisabled(disabled) {
      label.classList.toggle('disabled', disabled);
      // Calls the slider's function from above, not this method, which has no name in its own
      // scope.
      setDisabled(disabled);
    },
  };
}

function radioControl(param: ChoiceParam, getValues: () => EffectValues, set: SetParam): ParamControl {
  const { el, show, setDisabled } = createParamRadios(param, getValues, set);
  const label = rowLabel(param, el);
  return {
    kind: 'row',
    cells: [label, el],
    show,
    setDisabled(disabled) {
      // The option elements get the class as well as the label, so that their text can be styled
      // along with the inputs.
      for (const part of [label, ...el.children]) part.classList.toggle('disabled', disabled);
      setDisabled(disabled);
    },
  };
}

function selectControl(
  param: ChoiceParam | NumberParam,
  options: readonly ParamOption[],
  getValues: () => EffectValues,
  set: SetParam,
): ParamControl {
  const { id, label } = param;
  const select = createSelect({
    value: String(getValues()[id]),
    options,
    // The select works with strings, so the text is mapped back to the option's own value. That
    // way the number 4 is stored as 4 and not as "4".
    onChange: (text) => set(id, options.find(({ value }) => String(value) === text)?.value),
    label,
  });
  const name = rowLabel(param, select);
  // Identifies the blocks made by this control. Blocking and unblocking pass the same object,
  // distinct from the one that enableWhen creates for its condition.
  const reason = {};
  return {
    kind: 'row',
    cells: [name, select],
    show: (values) => {
      select.value = String(values[id]);
    },
    setDisabled(disabled) {
      name.classList.toggle('disabled', disabled);
      blockControl(select, reason, disabled);
    },
  };
}

function checkBoxControl(
  { id, label, description = '' }: BoolParam,
  getValues: () => EffectValues,
  set: SetParam,
): ParamControl {
  const { el, box } = buildCheckBox(label, Boolean(getValues()[id]));
  el.title = description;
  box.addEventListener('change', () => set(id, box.checked));
  const reason = {};
  return {
    kind: 'bool',
    cells: [el],
    // Setting the property from code fires no change event, so showing a value doesn't call set
    // again.
    show(values) {
      box.checked = Boolean(values[id]);
    },
    setDisabled(disabled) {
      blockControl(box, reason, disabled);
      el.classList.toggle('disabled', disabled);
    },
  };
}

function curveControl(
  param: EnvelopeParam | CurveParam,
  getValues: () => EffectValues,
  set: SetParam,
  { doc, range, render }: ParamControlOptions,
): ParamControl {
  const { id, label } = param;
  /** The points that the editor shows. */
  let shown = getValues()[id];
  // Both editors report a complete list of points, which is stored as the parameter's value.
  const shared = {
    param,
    onChange: (points: readonly unknown[]) => set(id, points),
    render,
  };
  const editor = (
    param.type === 'curve'
      ? createFrequencyCurveEditor({ ...shared, value: shown as CurveParam['default'] })
      : createEnvelopeEditor({ ...shared, value: shown as EnvelopeParam['default'], doc, range })
  ) as PointsEditor<unknown>;
  const reset = buildIconButton('rotate-ccw', `Reset ${label.toLowerCase()}`, {
    onclick: () => {
      // Stores a copy, so that the effect's default is not shared with the values. The editor
      // needs the points separately, because show only redraws for a parameter that its own form
      // has just set.
      set(id, structuredClone(param.default));
      editor.setPoints(param.default);
    },
  });
  const cell = buildElement(
    'div.param-curve',
    buildElement('div.fx-bar', buildElement('span.label', label), buildElement('span.spacer'), reset),
    editor,
  );
  return {
    kind: 'wide',
    cells: [cell],
    show(values, changed) {
      const points = values[id];
      // After an edit in this form the editor already has the points. A redraw is still needed
      // when they are the same, since the rendered curve can depend on other values. Lists are
      // compared by identity, so a change from elsewhere must come as a new array to be shown.
      if (changed === id || points === shown) editor.redraw();
      else editor.setPoints(points as readonly unknown[]);
      shown = points;
    },
    setDisabled(disabled) {
      // Inert takes the whole cell out of reach of pointer and keyboard, including the reset
      // button.
      cell.inert = disabled;
      cell.classList.toggle('disabled', disabled);
    },
  };
}

/** Hidden from screen readers, since the control has its own name. A click focuses the control. */
function rowLabel({ label, description }: EffectParam, control: HTMLElement): HTMLElement {
  return buildElement(
    'span.label',
    { 'aria-hidden': 'true', title: description, onclick: () => control.focus() },
    `${label}:`,
  );
}
