import { createDisclosure } from '../../core/ui/controls/disclosure';
import { createMeterStrip } from '../../core/ui/controls/level-meter';
import { buildElement } from '../../core/ui/element';
import { buildCheckBox } from '../../core/ui/form';
import type { EffectDefinition, EffectLayout } from '../../effects/definition';
import type { EffectParam, EffectValues, NumberParam } from '../../effects/params';
import type { ReadoutListener } from '../editor';
import { fxColumns, fxGroup } from './layout';
import { createParamControl, type ParamControlOptions } from './param-control';
import './param-form.css';
import { createParamKnob } from './param-knob';
import type { SetParam } from './param-number';
import { groupParamSections, type ParamSection } from './param-sections';
import { createVerticalParamSlider } from './param-slider';
import { buildParamTable } from './param-table';

export interface ParamForm {
  readonly el: HTMLElement;
  /**
   * Shows these values. `changed` names the parameter that was set through the form, if one was: its curve already has
   * its points.
   */
  refresh(values: EffectValues, changed?: string | null): void;
}

export interface ParamFormOptions extends ParamControlOptions {
  /** Default: the effect's. */
  params?: readonly EffectParam[];
  /** The sections to show; null stands for the parameters without one. Default: all. */
  sections?: readonly (string | null)[] | null;
  /** Default: the effect's. */
  layout?: EffectLayout;
  /** Feeds the meters of the layout. */
  onReadout?(listener: ReadoutListener): unknown;
}

/** Something in the form that follows the values. */
interface FormControl {
  readonly param: EffectParam;
  show(values: EffectValues, changed?: string | null): void;
  setDisabled(disabled: boolean): void;
}

/**
 * The controls for an effect's parameters. It stores nothing: it reads the values through `getValues` and reports every
 * change through `set`. Whoever owns the values then calls `refresh`.
 */
export function buildParamForm(
  definition: Pick<EffectDefinition, 'params' | 'layout'>,
  getValues: () => EffectValues,
  set: SetParam,
  options: ParamFormOptions = {},
): ParamForm {
  const { params = definition.params, layout = definition.layout ?? {}, sections, onReadout } = options;
  const { table, columns = [], order = [], vertical = [], knobs = [], collapsed = [], meters = {} } = layout;
  const controls: FormControl[] = [];

  const add = <Control extends Omit<FormControl, 'param'>>(param: EffectParam, control: Control): Control => {
    controls.push({ param, show: control.show, setDisabled: control.setDisabled });
    return control;
  };
  const rowsOf = (members: readonly EffectParam[]) => {
    const rows = members.flatMap((param) => {
      const { kind, cells } = add(param, createParamControl(param, getValues, set, options));
      for (const cell of cells.slice(kind === 'row' ? cells.length : 0)) cell.classList.add(`${kind}-cell`);
      if (kind === 'row' && cells.length === 2) cells[1].classList.add('two-cells');
      return cells;
    });
    return rows.length > 0 && buildElement('div.param-rows', rows);
  };
  const meterStrip = (section: string) => {
    if (!meters[section] || !onReadout) return null;
    const strip = createMeterStrip(meters[section]);
    onReadout(strip.feed);
    return strip.el;
  };
  const inARow = (
    members: readonly EffectParam[],
    create: typeof createParamKnob,
    className: 'param-knobs' | 'param-faders',
  ) =>
    buildElement(
      `div.${className}`,
      members
        .filter((param): param is NumberParam => param.type === 'number')
        .map((param) => add(param, create(param, getValues, set)).el),
    );

  const buildGroup = ({ name, params: members }: ParamSection): HTMLElement => {
    if (name === null) return buildElement('div.fx-group', meterStrip('main'), rowsOf(members));
    if (collapsed.includes(name)) {
      return createDisclosure(name, buildElement('div.fx-group', meterStrip(name), rowsOf(members)));
    }
    const power = members.find(({ type, label, id }) => type === 'bool' && (label === name || id === name));
    const rest = members.filter((param) => param !== power);
    const others = rest.filter(({ type }) => type !== 'number');
    const content = vertical.includes(name)
      ? [inARow(rest, createVerticalParamSlider, 'param-faders'), rowsOf(others)]
      : knobs.includes(name)
        ? [rowsOf(others), inARow(rest, createParamKnob, 'param-knobs')]
        : [rowsOf(rest)];
    const group = fxGroup(name, meterStrip(name), ...content);
    if (power) switchInTitle(group, power);
    return group;
  };
  const switchInTitle = (group: HTMLElement, power: EffectParam) => {
    const { el, box } = buildCheckBox(power.label, false);
    box.addEventListener('change', () => set(power.id, box.checked));
    group.querySelector('.fx-group-title')!.replaceChildren(el);
    add(power, {
      show(values) {
        box.checked = Boolean(values[power.id]);
        group.classList.toggle('off', !box.checked);
      },
      setDisabled(disabled) {
        box.disabled = disabled;
      },
    });
  };

  const kept = groupParamSections(params).filter(({ name }) => !sections || sections.includes(name));
  const inTable = (name: string | null) => table?.columns.some(({ section }) => section === name);
  const bands = table && buildParamTable(table, kept, getValues, set);
  controls.push(...(bands?.controls ?? []));
  const groups = new Map(
    kept.filter(({ name }) => !inTable(name)).map((section) => [section.name, buildGroup(section)]),
  );
  const take = (name: string | null) => {
    const group = groups.get(name);
    groups.delete(name);
    return group ? [group] : [];
  };
  const sideBySide = columns.map((names) => names.flatMap(take)).filter((column) => column.length > 0);
  const placeOf = (name: string | null) => (order.includes(name) ? order.indexOf(name) : order.length);
  const others = [...groups.keys()].sort((a, b) => placeOf(a) - placeOf(b));
  const el = buildElement(
    'div.param-form',
    bands?.el,
    sideBySide.length > 0 && fxColumns(...sideBySide),
    others.flatMap(take),
  );

  const refresh = (values: EffectValues, changed: string | null = null) => {
    for (const { param, show, setDisabled } of controls) {
      show(values, changed);
      if (param.enabledIf) setDisabled(!param.enabledIf(values));
    }
  };
  refresh(getValues());
  return { el, refresh };
}
