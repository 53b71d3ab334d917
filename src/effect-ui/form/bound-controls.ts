import type { HotNumber } from '../../core/ui/controls/hot-number';
import { buildElement } from '../../core/ui/element';
import { buildCheckBox } from '../../core/ui/form';
import type { EffectParam, EffectValues, ParamId } from '../../effects/params';
import type { EffectDialogContext, ReadoutListener } from '../editor';
import { exactCurve } from '../graphs/exact-curve';
import { watchValues } from './conditions';
import { buildParamForm, type ParamFormOptions } from './param-form';
import { createParamNumber, type SetParam } from './param-number';
import { createParamRadios, type ParamRadiosOptions } from './param-radios';
import { createVerticalParamSlider } from './param-slider';

export { enableWhen, showWhen, watchValues } from './conditions';
export { fxBar, fxBeside, fxColumns, fxFaders, fxGroup } from './layout';

export interface ParamControlsOptions<Values = EffectValues> {
  className?: string;
  /** Labels that replace those of the parameters, by id. */
  labels?: { readonly [Id in ParamId<Values>]?: string };
}

/** A form of certain parameters in a certain order, including hidden ones. It is bound to the dialog's values. */
export function paramControls<Values extends EffectValues>(
  context: EffectDialogContext<Values>,
  ids: readonly ParamId<Values>[],
  { className = '', labels = {} }: ParamControlsOptions<Values> = {},
): HTMLElement {
  const params = ids.map((id) => {
    const param = paramOf(context, id);
    const label = labels[id] ?? param.label;
    return { ...param, label, hidden: false, section: undefined, order: undefined };
  });
  const form = boundForm(context, { params, layout: {} });
  if (className) form.classList.add(...className.split(' '));
  return form;
}

/** A form of some sections of an effect, in the effect's layout. */
export function paramSections(
  context: EffectDialogContext,
  sections: readonly (string | null)[],
): HTMLElement {
  const layout = { ...context.def.layout, columns: undefined, tabs: undefined };
  return boundForm(context, { sections, layout });
}

export type BoundFormOptions = Omit<ParamFormOptions, 'doc' | 'range' | 'onReadout'>;

/** A form of all or some parameters of an effect, bound to the dialog's values. */
export function boundForm(context: EffectDialogContext, options: BoundFormOptions): HTMLElement {
  const { def, doc, range } = context;
  /** The parameter that this form is changing. */
  let changing: string | null = null;
  const set = (id: string, value: unknown) => {
    changing = id;
    context.set(id, value);
    changing = null;
  };
  const onReadout = def.readout ? (listener: ReadoutListener) => context.onReadout(listener) : undefined;
  const form = buildParamForm(def, () => context.values, set, {
    doc,
    range,
    render: exactCurve(context),
    onReadout,
    ...options,
  });
  context.subscribe((values) => form.refresh(values, changing));
  return form.el;
}

/**
 * A draggable number without a slider. The drag distance is the same for each step, even if the parameter's scale is
 * logarithmic.
 */
export function paramHotNumber<Values extends EffectValues>(
  context: EffectDialogContext<Values>,
  id: ParamId<Values>,
  { label, set = setterOf(context) }: { label?: string; set?: SetParam } = {},
): HotNumber {
  const param = paramOf(context, id, 'number');
  const hot = createParamNumber(param, () => context.values, set, { label, linear: true });
  context.subscribe((values) => hot.setValue(Number(values[id])));
  return hot;
}

/** A vertical fader with its number below. An empty label is hidden. */
export function paramFader<Values extends EffectValues>(
  context: EffectDialogContext<Values>,
  id: ParamId<Values>,
  { label }: { label?: string } = {},
): HTMLElement {
  const param = paramOf(context, id, 'number');
  const fader = createVerticalParamSlider(param, () => context.values, setterOf(context), { label });
  context.subscribe(fader.show);
  return fader.el;
}

/** Radio buttons for a choice, in a row with a label. With `label` null: without a row. */
export function paramRadios<Values extends EffectValues>(
  context: EffectDialogContext<Values>,
  id: ParamId<Values>,
  { label, ...options }: Omit<ParamRadiosOptions, 'label'> & { label?: string | null } = {},
): HTMLElement {
  const param = paramOf(context, id, 'choice');
  const name = label || param.label;
  const radios = createParamRadios(param, () => context.values, setterOf(context), {
    label: name,
    ...options,
  });
  context.subscribe(radios.show);
  if (label === null) return radios.el;
  return buildParamRow(name, radios.el);
}

/** A row that is aligned with those of forms. Its first control needs an accessible name. */
export function buildParamRow(label: string, control: HTMLElement, ...more: HTMLElement[]): HTMLElement {
  const name = buildElement('span.label', { 'aria-hidden': 'true' }, `${label}:`);
  const controls = more.length > 0 ? buildElement('span.together', control, more) : control;
  return buildElement('div.param-rows', buildElement('div.param-row.row', name, controls));
}

export function paramCheckbox<Values extends EffectValues>(
  context: EffectDialogContext<Values>,
  id: ParamId<Values>,
  { label }: { label?: string } = {},
): HTMLElement {
  const { el, box } = buildCheckBox(label ?? paramOf(context, id).label, false);
  box.addEventListener('change', () => context.set(id, box.checked));
  watchValues(context, (values) => {
    box.checked = Boolean(values[id]);
  });
  return el;
}

/** A text that is computed from the values. */
export function valueReadout<Values extends EffectValues>(
  context: EffectDialogContext<Values>,
  format: (values: Values) => string,
  className = '',
): HTMLElement {
  const el = buildElement('span', { class: `value-readout ${className}` });
  watchValues(context, (values) => {
    el.textContent = format(values);
  });
  return el;
}

function setterOf(context: EffectDialogContext): SetParam {
  return (id, value) => context.set(id, value);
}

/** Returns a parameter of the effect. Throws if the id doesn't exist. */
export function paramOf<Values extends EffectValues>(
  context: EffectDialogContext<Values>,
  id: ParamId<Values>,
): EffectParam;
export function paramOf<Values extends EffectValues, Type extends EffectParam['type']>(
  context: EffectDialogContext<Values>,
  id: ParamId<Values>,
  type: Type,
): Extract<EffectParam, { type: Type }>;
export function paramOf({ def }: EffectDialogContext, id: string, type?: string): EffectParam {
  const param = def.params.find((each) => each.id === id);
  if (!param || (type && param.type !== type)) throw new Error(`${def.name} has no such parameter: ${id}`);
  return param;
}
