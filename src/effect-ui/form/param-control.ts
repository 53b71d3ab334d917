import type { AudioDocument } from '../../audio/audio-document';
import { blockControl } from '../../core/ui/controls/blocking';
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
import type { BoundValues } from './param-number';
import { createParamRadios } from './param-radios';
import { createParamSlider } from './param-slider';

/** What stands in one row of a form. */
export interface ParamControl {
  /** A row of a label and what sets it, a check box with its words, or a graph over the whole width. */
  readonly kind: 'row' | 'bool' | 'wide';
  readonly cells: readonly HTMLElement[];
  show(values: EffectValues): void;
  setDisabled(disabled: boolean): void;
}

export interface ParamControlOptions {
  /** The audio behind envelopes. */
  doc?: AudioDocument | null;
  range?: readonly [start: number, end: number] | null;
  /** How curves run. Default: in lines through their points. */
  render?: EnvelopeEditorOptions['render'];
}

/** The control that suits a parameter. */
export function createParamControl(
  param: EffectParam,
  bound: BoundValues,
  options: ParamControlOptions = {},
): ParamControl {
  switch (param.type) {
    case 'bool':
      return checkBoxControl(param, bound);
    case 'choice':
      return fitsRadios(param) ? radioControl(param, bound) : selectControl(param, param.options, bound);
    case 'number':
      return param.control === 'select'
        ? selectControl(param, numberOptions(param), bound)
        : sliderControl(param, bound);
    case 'envelope':
    case 'curve':
      return curveControl(param, bound, options);
    default:
      throw new Error(`A parameter of type "${param.type}" has no control.`);
  }
}

/** A few short words can all be read at once. */
function fitsRadios({ control, options }: ChoiceParam): boolean {
  if (control) return control === 'radio';
  return options.length <= 3 && options.every(({ label }) => label.length <= 14);
}

function numberOptions({ min, max, step }: NumberParam): ParamOption[] {
  return Array.from({ length: Math.floor((max - min) / step + 1e-9) + 1 }, (_, i) => {
    const value = Number((min + i * step).toPrecision(12));
    return { value, label: String(value) };
  });
}

function sliderControl(param: NumberParam, bound: BoundValues): ParamControl {
  const { wrap, hot, show, setDisabled } = createParamSlider(param, bound);
  const label = rowLabel(param, hot);
  return {
    kind: 'row',
    cells: [label, wrap, hot],
    show,
    setDisabled(disabled) {
      label.classList.toggle('disabled', disabled);
      setDisabled(disabled);
    },
  };
}

function radioControl(param: ChoiceParam, bound: BoundValues): ParamControl {
  const { el, show, setDisabled } = createParamRadios(param, bound);
  const label = rowLabel(param, el);
  return {
    kind: 'row',
    cells: [label, el],
    show,
    setDisabled(disabled) {
      for (const part of [label, ...el.children]) part.classList.toggle('disabled', disabled);
      setDisabled(disabled);
    },
  };
}

function selectControl(
  param: ChoiceParam | NumberParam,
  options: readonly ParamOption[],
  bound: BoundValues,
): ParamControl {
  const { id, label } = param;
  const select = createSelect({
    value: String(bound.values[id]),
    options,
    onChange: (text) => bound.set(id, options.find(({ value }) => String(value) === text)?.value),
    label,
  });
  const name = rowLabel(param, select);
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

function checkBoxControl({ id, label, description = '' }: BoolParam, bound: BoundValues): ParamControl {
  const { el, box } = buildCheckBox(label, Boolean(bound.values[id]));
  el.title = description;
  box.addEventListener('change', () => bound.set(id, box.checked));
  const reason = {};
  return {
    kind: 'bool',
    cells: [el],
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
  bound: BoundValues,
  { doc, range, render }: ParamControlOptions,
): ParamControl {
  const { id, label } = param;
  /** The points that the editor shows. */
  let shown = bound.values[id];
  /** The editor has its own points already. Those that come back are rounded. */
  let writing = false;
  const shared = {
    param,
    onChange(points: readonly unknown[]) {
      writing = true;
      bound.set(id, points);
      writing = false;
    },
    render,
  };
  const editor = (
    param.type === 'curve'
      ? createFrequencyCurveEditor({ ...shared, value: shown as CurveParam['default'] })
      : createEnvelopeEditor({ ...shared, value: shown as EnvelopeParam['default'], doc, range })
  ) as PointsEditor<unknown>;
  const reset = buildIconButton('rotate-ccw', `Reset ${label.toLowerCase()}`, {
    onclick: () => {
      bound.set(id, structuredClone(param.default));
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
    show(values) {
      const points = values[id];
      if (writing || points === shown) editor.redraw();
      else editor.setPoints(points as readonly unknown[]);
      shown = points;
    },
    setDisabled(disabled) {
      cell.inert = disabled;
      cell.classList.toggle('disabled', disabled);
    },
  };
}

/** Screen readers have the control's own name. A click leads to the control. */
function rowLabel({ label, description }: EffectParam, control: HTMLElement): HTMLElement {
  return buildElement(
    'span.label',
    { 'aria-hidden': 'true', title: description, onclick: () => control.focus() },
    `${label}:`,
  );
}
